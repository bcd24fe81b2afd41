// A desktop for tests: keys can be held by other programs, and pressed.
import english from '../../locales/en/translation.json' with { type: 'json' };
import { silentLogger } from '../../shared/logger.ts';
import type { ShellWindow, Shortcuts } from '../../shell/index.ts';
import type { Push } from '../main/hub.ts';
import type { BindOutcome, DesktopShortcuts, DesktopSlot, HotkeyPress } from './desktopShortcuts.ts';
import { HotkeyManager, type HotkeyManagerNeeds } from './hotkeyManager.ts';
import type { Translate } from './registration.ts';

export const translate: Translate = (key, values = {}) => {
  const text = key
    .split('.')
    .reduce<unknown>((node, name) => (node as Record<string, unknown>)[name], english);
  return String(text).replace(/{{(\w+)}}/g, (_, name) => values[name] ?? '');
};

export class FakeShortcuts implements Shortcuts {
  /** Held by other programs. */
  readonly taken = new Set<string>();
  readonly held = new Map<string, () => void>();

  async register(accelerator: string, down: () => void): Promise<boolean> {
    if (this.taken.has(accelerator)) return false;
    this.held.set(accelerator, down);
    return true;
  }
  unregister(accelerator: string): void {
    this.held.delete(accelerator);
  }
  unregisterAll(): void {
    this.held.clear();
  }
  isRegistered(accelerator: string): boolean {
    return this.held.has(accelerator);
  }
  press(accelerator: string): void {
    this.held.get(accelerator)?.();
  }
}

export class FakeDesktopShortcuts implements DesktopShortcuts {
  readonly desktop = 'kde';
  readonly outcomes = new Map<string, BindOutcome>();
  readonly held = new Map<DesktopSlot, string>();
  releases = true;

  async bind(slot: DesktopSlot, hotkey: string, _press: HotkeyPress, mode: string): Promise<BindOutcome> {
    const outcome = this.outcomes.get(hotkey) ?? 'bound';
    if (outcome === 'bound') this.held.set(slot, `${hotkey} ${mode}`);
    else this.held.delete(slot);
    return outcome;
  }
  async unbind(slot: DesktopSlot): Promise<boolean> {
    return this.held.delete(slot);
  }
  reportsRelease(): boolean {
    return this.releases;
  }
  async stop(): Promise<void> {
    this.held.clear();
  }
}

export class FakePush implements Push {
  readonly sent: unknown[][] = [];

  toAll(name: string, ...payload: unknown[]): void {
    this.sent.push(['all', name, ...payload]);
  }
  to(_window: ShellWindow | null, name: string, ...payload: unknown[]): void {
    this.sent.push([name, ...payload]);
  }
  /** What was sent since the last call. */
  take(): unknown[][] {
    return this.sent.splice(0);
  }
}

export class FakeSettings {
  dictationKey = '';
  activationMode = '';
  getDictationKey = () => this.dictationKey;
  saveDictationKey = (hotkeys: string) => {
    this.dictationKey = hotkeys;
  };
  saveActivationMode = (mode: string) => {
    this.activationMode = mode;
  };
}

export const aPill = {} as ShellWindow;

export function aHotkeyManager(needs: Partial<HotkeyManagerNeeds> = {}) {
  const shortcuts = new FakeShortcuts();
  const push = new FakePush();
  const settings = new FakeSettings();
  const hotkeys = new HotkeyManager({
    shortcuts,
    push,
    settings,
    translate,
    platform: 'linux',
    environment: {},
    readWindowSetting: async () => null,
    logger: silentLogger,
    ...needs,
  });
  return { hotkeys, shortcuts, push, settings };
}

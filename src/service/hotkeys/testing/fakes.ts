// A desktop for tests: keys can be held by other programs, and pressed.
import type { ActivationMode } from '../../../shared/hotkeys/hotkeyClasses.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { Shortcuts } from '../../../shell/index.ts';
import { translate } from '../../core/i18nMain.ts';
import { FakeWindow, PushLog } from '../../windows/testing/fakeShell.ts';
import {
  type BindOutcome,
  type DesktopShortcuts,
  type DesktopSlot,
  type HotkeyPress,
  SHELL_ONLY,
  type TellChange,
} from '../desktopShortcuts.ts';
import { HotkeyManager, type HotkeyManagerNeeds } from '../hotkeyManager.ts';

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
  /** For a hotkey, or for one way to use it: `F7 push`. */
  readonly outcomes = new Map<string, BindOutcome>();
  readonly held = new Map<DesktopSlot, string>();
  releases = true;
  tellChange: TellChange = () => undefined;

  async registerKeybinding(
    slot: DesktopSlot,
    hotkey: string,
    _press: HotkeyPress,
    mode: string,
  ): Promise<BindOutcome> {
    const outcome = this.outcomes.get(`${hotkey} ${mode}`) ?? this.outcomes.get(hotkey) ?? 'bound';
    if (outcome === 'bound') this.held.set(slot, `${hotkey} ${mode}`);
    else this.held.delete(slot);
    return outcome;
  }
  async unregisterKeybinding(slot: DesktopSlot): Promise<boolean> {
    return this.held.delete(slot);
  }
  supportsPushToTalk(): boolean {
    return this.releases;
  }
  followChanges(tell: TellChange): void {
    this.tellChange = tell;
  }
  async close(): Promise<void> {
    this.held.clear();
  }
}

export class FakeSettings {
  dictationKey = '';
  activationMode: ActivationMode = 'tap';
  getDictationKey = () => this.dictationKey;
  saveDictationKey = (hotkeys: string) => {
    this.dictationKey = hotkeys;
  };
  getActivationMode = () => this.activationMode;
  saveActivationMode = (mode: ActivationMode) => {
    this.activationMode = mode;
  };
  voiceAgentKey = '';
  getVoiceAgentKey = () => this.voiceAgentKey;
  getTranslationKey = () => '';
  getMeetingKey = () => '';
}

export function aHotkeyManager(needs: Partial<HotkeyManagerNeeds> = {}, settings = new FakeSettings()) {
  const shortcuts = new FakeShortcuts();
  const push = new PushLog();
  const pill = new FakeWindow(1, { path: '/' });
  const hotkeys = new HotkeyManager({
    shortcuts,
    push,
    settings,
    pill: () => pill,
    translate,
    platform: 'linux',
    canWatchKeys: () => true,
    canWatchChords: () => true,
    openDesktop: async () => SHELL_ONLY,
    readWindowSetting: async () => null,
    logger: silentLogger,
    ...needs,
  });
  return { hotkeys, shortcuts, push, settings, pill };
}

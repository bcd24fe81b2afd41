import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { ActivationMode, HotkeySlot } from '../../../shared/hotkeys/hotkeyClasses.ts';
import type { SessionBus } from '../../../shell/index.ts';
import { connectDesktopBus } from '../desktop/connectDesktopBus.ts';
import { serveDesktopCalls } from '../desktop/desktopCalls.ts';
import type { DesktopNeeds } from '../desktop/desktopNeeds.ts';
import { desktopTools } from '../desktop/desktopTools.ts';
import type { BindOutcome, DesktopShortcuts, DesktopSlot, HotkeyPress } from '../desktopShortcuts.ts';
import { convertToGnomeFormat, convertToPortalFormat } from './gnomeAccelerator.ts';
import { GnomeGlobalShortcutsPortal } from './gnomeGlobalShortcutsPortal.ts';
import { GnomeKeybindings } from './gnomeKeybindings.ts';
import { withoutRepeats } from './withoutRepeats.ts';

interface Parts {
  bus: SessionBus;
  presses: Map<HotkeySlot, HotkeyPress>;
  portal: GnomeGlobalShortcutsPortal | null;
  keybindings: GnomeKeybindings;
}

/** Hotkeys that are tapped are GNOME's own keybindings. The one that is held goes through the desktop's portal. */
export class GnomeShortcutManager implements DesktopShortcuts {
  readonly desktop = 'gnome';
  readonly #parts: Parts;
  readonly #logger: DesktopNeeds['logger'];
  /** Slots that may have a keybinding, which outlasts its process: dictation has one of a run that broke off. */
  readonly #written = new Set<HotkeySlot>(['dictation', 'cancel']);
  /** Only the first recording has to write the whole entry. */
  #knowsCancelKey = false;
  /** Whoever quits does not wait for a change that is under way. */
  readonly #changes = new SerialQueue();

  private constructor(parts: Parts, logger: DesktopNeeds['logger']) {
    this.#parts = parts;
    this.#logger = logger;
  }

  /** Null where the keybindings would have nobody to call. */
  static async open(needs: DesktopNeeds): Promise<GnomeShortcutManager | null> {
    const bus = await connectDesktopBus(needs);
    if (!bus) return null;
    const presses: Parts['presses'] = new Map();
    try {
      await serveDesktopCalls(bus, presses);
    } catch (error) {
      bus.stop();
      throw error;
    }
    const portal = await GnomeGlobalShortcutsPortal.open(bus, needs);
    const keybindings = new GnomeKeybindings(desktopTools(needs.environment));
    const manager = new GnomeShortcutManager({ bus, presses, portal, keybindings }, needs.logger);
    // A run that broke off in a recording has left it bound, and every other program without it
    manager.releaseCancelKey().catch((error: unknown) => {
      needs.logger.warn('The cancel key was not released', { error: String(error) }, 'hotkey');
    });
    return manager;
  }

  supportsPushToTalk(): boolean {
    return this.#parts.portal !== null;
  }

  registerKeybinding(
    slot: DesktopSlot,
    hotkey: string,
    press: HotkeyPress,
    mode: ActivationMode,
  ): Promise<BindOutcome> {
    return this.#changes.run(() => {
      this.#parts.presses.set(slot, withoutRepeats(press));
      return mode === 'push' ? this.#registerPushToTalk(hotkey, press) : this.#bindTapped(slot, hotkey);
    });
  }

  unregisterKeybinding(slot: DesktopSlot): Promise<boolean> {
    return this.#changes.run(async () => {
      if (slot === 'dictation') await this.#parts.portal?.unregisterKeybinding();
      return this.#removeKeybinding(slot);
    });
  }

  holdCancelKey(hotkey: string, press: HotkeyPress): Promise<void> {
    return this.#changes.run(async () => {
      const { presses, keybindings } = this.#parts;
      const accelerator = convertToGnomeFormat(hotkey);
      if (accelerator === null) return;
      presses.set('cancel', withoutRepeats(press));
      if (this.#knowsCancelKey) return keybindings.wake('cancel', accelerator);
      this.#knowsCancelKey = (await keybindings.set('cancel', accelerator)) === null;
    });
  }

  releaseCancelKey(): Promise<void> {
    return this.#changes.run(() => this.#parts.keybindings.silence('cancel'));
  }

  async close(): Promise<void> {
    await Promise.all([
      this.#parts.portal?.stop(),
      this.#changes.run(async () => {
        for (const slot of this.#written) await this.#removeKeybinding(slot);
      }),
    ]);
    this.#parts.bus.stop();
  }

  async #bindTapped(slot: DesktopSlot, hotkey: string): Promise<BindOutcome> {
    const { portal, keybindings } = this.#parts;
    const accelerator = convertToGnomeFormat(hotkey);
    if (accelerator === null) return 'refused';
    if (slot === 'dictation') await portal?.unregisterKeybinding();
    this.#written.add(slot);
    const holder = await keybindings.set(slot, accelerator);
    if (holder === null) return 'bound';
    const conflict = `[GnomeShortcut] Shortcut conflict — "${accelerator}" already used by "${holder}"`;
    this.#logger.warn(conflict, { slot }, 'hotkey');
    return 'conflict';
  }

  async #registerPushToTalk(hotkey: string, press: HotkeyPress): Promise<BindOutcome> {
    const { portal } = this.#parts;
    const trigger = convertToPortalFormat(hotkey);
    if (trigger === null || !portal) return 'refused';
    await this.#removeKeybinding('dictation');
    return (await portal.registerKeybinding(trigger, press)) ? 'bound' : 'tap-only';
  }

  async #removeKeybinding(slot: HotkeySlot): Promise<boolean> {
    if (!this.#written.has(slot)) return true;
    try {
      await this.#parts.keybindings.remove(slot);
      this.#written.delete(slot);
      return true;
    } catch (error) {
      const failure = `[GnomeShortcut] Failed to unregister keybinding for slot "${slot}"`;
      this.#logger.warn(failure, { error: String(error) }, 'hotkey');
      return false;
    }
  }
}

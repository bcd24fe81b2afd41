import type { ActivationMode, HotkeySlot } from '../../shared/hotkeys/hotkeyClasses.ts';
import { parseHotkeyList } from '../../shared/hotkeys/hotkeyList.ts';
import { HOTKEY_SLOT_TITLES } from '../../shared/hotkeys/keyNames.ts';
import {
  type BindOutcome,
  type DesktopSession,
  type DesktopShortcuts,
  type DesktopSlot,
  type HotkeyPress,
  SHELL_ONLY,
} from './desktopShortcuts.ts';
import { type Refusal, type RegistrationResult, refusalText } from './registration.ts';
import { ShellBinding, type ShellBindingNeeds } from './shellBinding.ts';
import { SlotTable } from './slotTable.ts';

const REFUSAL_TEXTS: Record<Exclude<BindOutcome, 'bound'>, string> = {
  conflict: 'alreadyRegistered',
  'modifier-only': 'osReserved',
  refused: 'registrationFailed',
  unavailable: 'registrationFailed',
};

/**
 * Binds the slots by whichever means this desktop offers. Its callers see to it that one change ends before the next
 * begins.
 */
export class SlotBinder {
  readonly slots: SlotTable;
  /** How dictation is used; the other slots are always tapped. */
  mode: ActivationMode = 'tap';
  readonly #needs: ShellBindingNeeds;
  readonly #shell: ShellBinding;
  #session = SHELL_ONLY;

  constructor(needs: ShellBindingNeeds) {
    this.#needs = needs;
    this.slots = new SlotTable(needs.platform);
    this.#shell = new ShellBinding(needs, this.slots);
  }

  /** The desktop that binds the hotkeys, null when the shell does. */
  get desktop(): DesktopShortcuts | null {
    return this.#session.shortcuts;
  }

  enterDesktop(session: DesktopSession): void {
    this.#session = session;
  }

  /** From now on the shell binds, as far as it reaches. */
  async leaveDesktop(): Promise<void> {
    const { shortcuts } = this.#session;
    this.#session = { ...this.#session, shortcuts: null };
    await shortcuts?.close().catch((error: unknown) => {
      this.#needs.logger.warn('Desktop hotkeys were not released', { error: String(error) }, 'hotkey');
    });
  }

  /** Binds dictation for the new mode where the desktop has to know it. False: everything is as before. */
  async changeMode(mode: ActivationMode): Promise<boolean> {
    const { hotkeys, press } = this.slots.get('dictation');
    if (this.desktop && hotkeys[0] && press) {
      const outcome = await this.bindOnDesktop('dictation', hotkeys[0].hotkey, press, mode);
      if (outcome !== 'bound') return false;
    }
    this.mode = mode;
    return true;
  }

  async bind(
    slot: HotkeySlot,
    input: string | readonly string[],
    press: HotkeyPress,
    { atomic = false }: { atomic?: boolean } = {},
  ): Promise<RegistrationResult> {
    const hotkeys = parseHotkeyList(input);
    const [primary] = hotkeys;
    if (primary === undefined) return this.#refuse('registrationFailed', String(input));
    const throughShell = slot === 'cancel' || !this.desktop;
    const conflict = this.findSlotConflict(slot, throughShell ? hotkeys : [primary]);
    if (conflict) return { success: false, ...conflict };
    if (throughShell) {
      const arrives = slot === 'cancel' || slot === 'dictation' || this.#session.shellReachesDesktop;
      if (!arrives) return this.#refuse('registrationFailed', primary);
      if (slot === 'cancel') await this.#holdCancelKeys(hotkeys, press);
      return this.#shell.setupShortcuts(slot, hotkeys, press, atomic);
    }
    const outcome = await this.bindOnDesktop(slot, primary, press);
    if (outcome === 'bound') return { success: true, hotkey: primary, hotkeys: [primary] };
    return this.#refuse(REFUSAL_TEXTS[outcome], primary);
  }

  /** A refusal leaves the slot with the hotkey that it had. */
  async bindOnDesktop(
    slot: DesktopSlot,
    hotkey: string,
    press: HotkeyPress,
    mode = this.#modeOf(slot),
  ): Promise<BindOutcome> {
    const { desktop } = this;
    if (!desktop) return 'unavailable';
    const outcome = await this.#ask(desktop, slot, hotkey, press, mode);
    if (outcome === 'bound') {
      this.slots.set(slot, { hotkeys: [{ hotkey, accelerator: null }], press });
      return outcome;
    }
    await this.#bindAgain(desktop, slot);
    return outcome;
  }

  /** The first member that another slot answers to. */
  findSlotConflict(slot: HotkeySlot, hotkeys: readonly string[]): Refusal | null {
    for (const hotkey of hotkeys) {
      const holder = this.slots.findSlotByHotkey(hotkey, slot);
      if (holder === null) continue;
      this.#needs.logger.warn('Hotkey is held by another slot', { slot, hotkey, holder }, 'hotkey');
      return {
        error: this.#needs.translate('hotkey.errors.slotConflict', {
          slot: this.#needs.translate(HOTKEY_SLOT_TITLES[holder]),
        }),
        reason: 'slot_conflict',
        conflictSlot: holder,
      };
    }
    return null;
  }

  /** False: the desktop could not let go of it, so the slot still has it. */
  async unbind(slot: HotkeySlot): Promise<boolean> {
    if (slot !== 'cancel' && this.desktop && this.slots.hotkeysOf(slot).length > 0) {
      if (!(await this.desktop.unregisterKeybinding(slot))) return false;
    }
    if (slot === 'cancel') await this.#releaseCancelKeys();
    this.#shell.unbind(slot);
    return true;
  }

  /** While the user chooses a hotkey, every key has to reach the window. */
  async suspend(): Promise<void> {
    await this.unbind('cancel');
    if (this.desktop?.suspend) return this.desktop.suspend();
    for (const slot of this.#heldSlots()) {
      if (!this.desktop) this.#shell.suspend(slot);
      else if (!(await this.desktop.unregisterKeybinding(slot))) {
        this.#needs.logger.warn('Hotkey remained active during capture', { slot }, 'hotkey');
      }
    }
  }

  async resume(): Promise<void> {
    for (const slot of this.#heldSlots()) {
      if (!this.desktop) await this.#shell.resume(slot);
      else if (!(await this.#bindAgain(this.desktop, slot))) {
        this.#needs.logger.warn('Hotkey was not restored after capture', { slot }, 'hotkey');
      }
    }
  }

  /** Everything at once: the application is about to end. Settles when the desktop has let go as well. */
  releaseAll(): Promise<void> {
    for (const slot of this.slots.slots()) this.slots.clear(slot);
    this.#needs.shortcuts.unregisterAll();
    return this.leaveDesktop();
  }

  /** The pill has a button as well, so a desktop that fails here holds nothing up. */
  async #holdCancelKeys(hotkeys: readonly string[], press: HotkeyPress): Promise<void> {
    await this.desktop?.holdCancelKeys?.(hotkeys, press).catch((error: unknown) => {
      this.#needs.logger.warn('The cancel key was not bound', { error: String(error) }, 'hotkey');
    });
  }

  async #releaseCancelKeys(): Promise<void> {
    await this.desktop?.releaseCancelKeys?.().catch((error: unknown) => {
      this.#needs.logger.warn('The cancel key was not released', { error: String(error) }, 'hotkey');
    });
  }

  async #bindAgain(desktop: DesktopShortcuts, slot: DesktopSlot): Promise<boolean> {
    const { hotkeys, press } = this.slots.get(slot);
    const [primary] = hotkeys;
    if (!primary || !press) return true;
    return (await this.#ask(desktop, slot, primary.hotkey, press, this.#modeOf(slot))) === 'bound';
  }

  async #ask(desktop: DesktopShortcuts, ...binding: Parameters<DesktopShortcuts['registerKeybinding']>) {
    // What is bound after the end stays bound
    if (desktop !== this.desktop) return 'unavailable';
    try {
      return await desktop.registerKeybinding(...binding);
    } catch (error) {
      this.#needs.logger.warn('The desktop could not bind a hotkey', { error: String(error) }, 'hotkey');
      return 'unavailable';
    }
  }

  #heldSlots(): DesktopSlot[] {
    return this.slots.boundSlots().filter((slot) => slot !== 'cancel');
  }

  #modeOf(slot: HotkeySlot): ActivationMode {
    return slot === 'dictation' ? this.mode : 'tap';
  }

  #refuse(text: string, hotkey: string): RegistrationResult {
    return { success: false, error: refusalText(text, hotkey, this.#needs) };
  }
}

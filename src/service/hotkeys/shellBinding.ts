import {
  type HotkeySlot,
  isGlobeLikeHotkey,
  isModifierOnlyHotkey,
  isMouseButtonHotkey,
  isRightSideModifier,
  isUnsupportedFnCombination,
} from '../../shared/hotkeys/hotkeyClasses.ts';
import type { Logger } from '../../shared/logger.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Translate } from '../../shared/translate.ts';
import type { Shortcuts } from '../../shell/index.ts';
import type { HotkeyPress } from './desktopShortcuts.ts';
import {
  getSuggestions,
  type Refusal,
  type RegistrationResult,
  refusalText,
  withSuggestions,
} from './registration.ts';
import { type SavedTapSlots, savedTapHotkeys } from './savedTapSlots.ts';
import { type BoundHotkey, normalizeToAccelerator, type SlotTable } from './slotTable.ts';

export interface ShellBindingNeeds {
  shortcuts: Shortcuts;
  /** A key listener will see modifiers alone, which the shell cannot bind. */
  canWatchChords(): boolean;
  settings: SavedTapSlots;
  platform: Platform;
  translate: Translate;
  logger: Logger;
}

/** Binds slots through the shell's global shortcuts, and leaves what the shell cannot hold to the key listeners. */
export class ShellBinding {
  readonly #needs: ShellBindingNeeds;
  readonly #slots: SlotTable;

  constructor(needs: ShellBindingNeeds, slots: SlotTable) {
    this.#needs = needs;
    this.#slots = slots;
  }

  /**
   * Gives a slot a new list. New keys are taken before old ones are let go, so a refusal costs the slot nothing.
   * `atomic` refuses the whole list when one member cannot be bound.
   */
  async setupShortcuts(
    slot: HotkeySlot,
    hotkeys: readonly string[],
    press: HotkeyPress,
    atomic: boolean,
  ): Promise<RegistrationResult> {
    const before = this.#slots.get(slot).hotkeys;
    const bound: BoundHotkey[] = [];
    const failures: Array<Refusal & { hotkey: string }> = [];
    for (const hotkey of hotkeys) {
      const outcome = this.#alreadyHeld(before, hotkey) ?? (await this.#registerSingleHotkey(slot, hotkey));
      if ('error' in outcome) failures.push({ hotkey, ...outcome });
      else bound.push(outcome);
    }
    const [failure] = failures;
    if (failure && (atomic || bound.length === 0)) {
      this.#release(bound, before);
      const { hotkey: _, ...refusal } = failure;
      return { success: false, ...refusal, error: withSuggestions(refusal, this.#needs) };
    }
    this.#release(before, bound);
    this.#slots.set(slot, { hotkeys: bound, press });
    const texts = bound.map(({ hotkey }) => hotkey);
    return { success: true, hotkey: texts[0] ?? '', hotkeys: texts, ...(failure && { failures }) };
  }

  unbind(slot: HotkeySlot): void {
    this.#release(this.#slots.get(slot).hotkeys, []);
    this.#slots.clear(slot);
  }

  /** Lets go of the keys and remembers them. */
  suspend(slot: HotkeySlot): void {
    this.#release(this.#slots.get(slot).hotkeys, []);
  }

  async resume(slot: HotkeySlot): Promise<void> {
    const { shortcuts, logger } = this.#needs;
    for (const { hotkey, accelerator } of this.#slots.get(slot).hotkeys) {
      if (accelerator === null || shortcuts.isRegistered(accelerator)) continue;
      const outcome = await this.#registerSingleHotkey(slot, hotkey);
      if ('error' in outcome) logger.warn('Hotkey not restored', { slot, hotkey }, 'hotkey');
    }
  }

  #alreadyHeld(before: readonly BoundHotkey[], hotkey: string): BoundHotkey | undefined {
    const keys = this.#slots.identify(hotkey);
    const held = before.find(
      (bound) =>
        bound.accelerator !== null &&
        this.#slots.identify(bound.hotkey) === keys &&
        this.#needs.shortcuts.isRegistered(bound.accelerator),
    );
    return held && { ...held, hotkey };
  }

  async #registerSingleHotkey(slot: HotkeySlot, hotkey: string): Promise<BoundHotkey | Refusal> {
    const { platform, translate, shortcuts, logger } = this.#needs;
    if (isMouseButtonHotkey(hotkey) || isGlobeLikeHotkey(hotkey)) {
      if (platform === 'darwin') return { hotkey, accelerator: null };
      const text = isMouseButtonHotkey(hotkey) ? 'mouseButtonOnlyMac' : 'globeOnlyMac';
      return { error: translate(`hotkey.errors.${text}`) };
    }
    if (isUnsupportedFnCombination(hotkey)) {
      return {
        error: translate('hotkey.errors.fnCombinationUnsupported'),
        reason: 'fn_combination_unsupported',
      };
    }
    if (isRightSideModifier(hotkey) || this.#isWatchedChord(hotkey)) return { hotkey, accelerator: null };

    const accelerator = normalizeToAccelerator(hotkey);
    try {
      // Looked up at each press: the slot may have got a new callback since
      const pressed = () => this.#slots.get(slot).press?.(hotkey);
      if (await shortcuts.register(accelerator, pressed)) return { hotkey, accelerator };
    } catch (failure) {
      return { error: messageOf(failure) };
    }
    logger.error('Failed to register hotkey', hotkey);
    return this.#getFailureReason(accelerator);
  }

  /** A Mac has no listener for them. */
  #isWatchedChord(hotkey: string): boolean {
    const { platform, canWatchChords } = this.#needs;
    return platform !== 'darwin' && isModifierOnlyHotkey(hotkey) && canWatchChords();
  }

  #getFailureReason(accelerator: string): Refusal {
    const { platform, shortcuts, settings } = this.#needs;
    // At the start some slots are not bound yet
    const isFree = (hotkey: string) =>
      this.#slots.findSlotByHotkey(hotkey) === null && !savedTapHotkeys(settings).includes(hotkey);
    const suggestions = getSuggestions(accelerator, platform, isFree);
    const explain = (text: string, reason: Refusal['reason']): Refusal => ({
      error: refusalText(text, accelerator, this.#needs),
      reason,
      suggestions,
    });
    if (shortcuts.isRegistered(accelerator)) return explain('alreadyRegistered', 'already_registered');
    if (platform === 'linux' && /Super|Meta/.test(accelerator)) return explain('osReserved', 'os_reserved');
    return explain('registrationFailed', 'registration_failed');
  }

  #release(hotkeys: readonly BoundHotkey[], except: readonly BoundHotkey[]): void {
    const kept = new Set(except.map(({ accelerator }) => accelerator));
    for (const { accelerator } of hotkeys) {
      if (accelerator !== null && !kept.has(accelerator)) this.#needs.shortcuts.unregister(accelerator);
    }
  }
}

import type { HotkeyUpdateResult } from '../../shared/bridge/hotkeys.ts';
import type { ActivationMode } from '../../shared/hotkeys/hotkeyClasses.ts';
import { defaultHotkeyOf } from '../../shared/hotkeys/hotkeyLabels.ts';
import { parseHotkeyList, serializeHotkeyList } from '../../shared/hotkeys/hotkeyList.ts';
import type { Logger } from '../../shared/logger.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Translate } from '../../shared/translate.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { Push } from '../core/hub/hub.ts';
import type { BindOutcome, DesktopShortcuts, HotkeyPress } from './desktopShortcuts.ts';
import { type Refusal, refusalText } from './registration.ts';
import { type SavedTapSlots, savedTapHotkeys } from './savedTapSlots.ts';
import type { SlotBinder } from './slotBinder.ts';

/** The settings that are known before any window exists. */
export interface HotkeySettings extends SavedTapSlots {
  /** Empty when none is stored. */
  getDictationKey(): string;
  saveDictationKey(hotkeys: string): unknown;
  getActivationMode(): ActivationMode;
  saveActivationMode(mode: ActivationMode): unknown;
}

export interface DictationHotkeyNeeds {
  platform: Platform;
  settings: HotkeySettings;
  /** A setting of the windows; null when it is missing. */
  readWindowSetting(key: string): Promise<string | null>;
  push: Push;
  /** The window that tells the user what became of the hotkey. */
  pill(): ShellWindow | null;
  translate: Translate;
  logger: Logger;
}

/** Tried in this order when neither the user's hotkey nor the default can be bound. */
const FALLBACK_HOTKEYS = ['F8', 'F9', 'Control+Shift+Space'] as const;

const DESKTOP_MEANS: Record<DesktopShortcuts['desktop'], string> = {
  gnome: 'GNOME native shortcut',
  hyprland: 'Hyprland native shortcut',
  kde: 'KDE D-Bus shortcut',
  sway: 'Sway binding',
};
const UPDATE_REFUSALS: Record<Exclude<BindOutcome, 'bound'>, string> = {
  conflict: 'alreadyRegistered',
  'modifier-only': 'osReserved',
  refused: 'updateFailedCheckFormat',
  unavailable: 'registrationFailed',
};

/** Finds, binds, keeps and announces the hotkey that the whole application turns on. */
export class DictationHotkey {
  readonly #needs: DictationHotkeyNeeds;
  readonly #binder: SlotBinder;

  constructor(needs: DictationHotkeyNeeds, binder: SlotBinder) {
    this.#needs = needs;
    this.#binder = binder;
  }

  get defaultHotkey(): string {
    return defaultHotkeyOf(this.#needs.platform);
  }

  /** The user's choice through the shell, else the default, else whatever key is free. */
  async loadSavedHotkeyOrDefault(press: HotkeyPress): Promise<void> {
    const saved = this.#needs.settings.getDictationKey().trim() || (await this.#adoptWindowSetting());
    const refusal = saved ? await this.#bindSaved(saved, press) : null;
    if (saved && !refusal) return;
    const wanted = this.defaultHotkey;
    const original = saved || wanted;
    const result = this.#isOfAnotherSlot(wanted) ? null : await this.#binder.bind('dictation', wanted, press);
    if (result?.success) {
      if (wanted === 'GLOBE') this.#persistHotkeyToEnvFile(wanted);
      this.notifyActiveHotkey(wanted);
      if (refusal) this.#notifyFallback(original, wanted);
      return;
    }
    const bind = async (hotkey: string) => (await this.#binder.bind('dictation', hotkey, press)).success;
    if (!(await this.#tryNativeFallbacks(original, bind)))
      this.notifyHotkeyFailure(original, refusal ?? result ?? undefined);
  }

  /** The desktop binds one hotkey only. False: it cannot be relied on. */
  async restoreOnDesktop(press: HotkeyPress): Promise<boolean> {
    const wanted = await this.getSavedHotkey();
    const bind = (hotkey: string) => this.#binder.bindOnDesktop('dictation', hotkey, press);
    const outcome = await bind(wanted);
    if (outcome === 'bound') {
      this.notifyActiveHotkey(wanted);
      return true;
    }
    if (outcome === 'unavailable') return false;
    if (await this.#tryNativeFallbacks(wanted, async (hotkey) => (await bind(hotkey)) === 'bound'))
      return true;
    if (outcome === 'refused') return false;
    // The desktop does its work, only the keys are taken: the user has to choose another one
    this.#binder.slots.set('dictation', { hotkeys: [{ hotkey: wanted, accelerator: null }], press: null });
    this.notifyHotkeyFailure(wanted);
    return true;
  }

  async getSavedHotkey(): Promise<string> {
    const saved = (await this.#readWindowSetting()) || this.#needs.settings.getDictationKey();
    return parseHotkeyList(saved)[0] ?? this.defaultHotkey;
  }

  /** Binds what the user has chosen and keeps it. A refusal changes nothing. */
  async update(input: string, press: HotkeyPress): Promise<HotkeyUpdateResult> {
    const hotkeys = parseHotkeyList(input);
    const [primary] = hotkeys;
    if (primary === undefined)
      return { success: false, message: refusalText('registrationFailed', '', this.#needs) };
    const conflict = this.#binder.findSlotConflict('dictation', hotkeys);
    if (conflict) return { success: false, message: conflict.error, reason: 'slot_conflict' };

    const list = serializeHotkeyList(hotkeys);
    const { desktop } = this.#binder;
    if (desktop) {
      const outcome = await this.#binder.bindOnDesktop('dictation', primary, press);
      if (outcome !== 'bound') {
        return { success: false, message: refusalText(UPDATE_REFUSALS[outcome], primary, this.#needs) };
      }
      this.keep(list, primary);
      return {
        success: true,
        message: `Hotkey updated to: ${primary} (via ${DESKTOP_MEANS[desktop.desktop]})`,
      };
    }
    const result = await this.#binder.bind('dictation', hotkeys, press, { atomic: true });
    if (!result.success) {
      return { success: false, message: result.error, suggestions: result.suggestions ?? [] };
    }
    this.keep(list, list);
    return { success: true, message: `Hotkey updated to: ${list}` };
  }

  notifyHotkeyFailure(hotkey: string, refusal?: Partial<Refusal>): void {
    this.#needs.push.to(this.#needs.pill(), 'onHotkeyRegistrationFailed', {
      hotkey,
      error: refusal?.error ?? refusalText('registrationFailed', hotkey, this.#needs),
      suggestions: refusal?.suggestions ?? [...FALLBACK_HOTKEYS],
    });
  }

  /** Answers why not. The user is told only once it is known which key steps in. */
  async #bindSaved(saved: string, press: HotkeyPress): Promise<Refusal | null> {
    const result = await this.#binder.bind('dictation', saved, press);
    if (!result.success) return result;
    this.notifyActiveHotkey(result.hotkeys.join(','));
    for (const { hotkey, error } of result.failures ?? []) this.notifyHotkeyFailure(hotkey, { error });
    return null;
  }

  #notifyFallback(original: string, fallback: string): void {
    this.#needs.push.to(this.#needs.pill(), 'onHotkeyFallbackUsed', { original, fallback });
  }

  /** What steps in is nobody's choice and is stored nowhere, so that the next start tries the wanted one again. */
  async #tryNativeFallbacks(original: string, bind: (hotkey: string) => Promise<boolean>): Promise<boolean> {
    for (const fallback of FALLBACK_HOTKEYS) {
      if (this.#isOfAnotherSlot(fallback) || !(await bind(fallback))) continue;
      this.notifyActiveHotkey(fallback);
      this.#notifyFallback(original, fallback);
      return true;
    }
    return false;
  }

  /** Those are bound only after dictation, and would find their key taken. */
  #isOfAnotherSlot(hotkey: string): boolean {
    return savedTapHotkeys(this.#needs.settings).includes(hotkey);
  }

  async #adoptWindowSetting(): Promise<string> {
    const hotkeys = await this.#readWindowSetting();
    if (hotkeys) this.#persistHotkeyToEnvFile(hotkeys);
    return hotkeys;
  }

  async #readWindowSetting(): Promise<string> {
    try {
      return (await this.#needs.readWindowSetting('dictationKey'))?.trim() ?? '';
    } catch (error) {
      this.#needs.logger.warn('The saved hotkey could not be read', { error }, 'hotkey');
      return '';
    }
  }

  #persistHotkeyToEnvFile(hotkeys: string): void {
    const { settings } = this.#needs;
    if (!settings.getDictationKey().trim()) settings.saveDictationKey(hotkeys);
  }

  keep(chosen: string, active: string): void {
    this.notifyActiveHotkey(active);
    this.#needs.settings.saveDictationKey(chosen);
    this.#needs.push.to(this.#needs.pill(), 'onSettingUpdated', { key: 'dictationKey', value: chosen });
  }

  notifyActiveHotkey(active: string): void {
    this.#needs.push.broadcastToWindows('onDictationKeyActive', active);
  }
}

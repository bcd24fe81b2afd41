import {
  type HotkeySlot,
  isGlobeLikeHotkey,
  isRightSideModifier,
} from '../../shared/hotkeys/hotkeyClasses.ts';
import { defaultHotkeyOf } from '../../shared/hotkeys/hotkeyLabels.ts';
import { normalizeHotkey } from '../../shared/hotkeys/normalizeHotkey.ts';
import type { Platform } from '../../shared/platform.ts';
import type { HotkeyPress } from './desktopShortcuts.ts';

export interface BoundHotkey {
  readonly hotkey: string;
  /** What the shell holds for it. Null: a key listener or the desktop watches it. */
  readonly accelerator: string | null;
}

export interface SlotRecord {
  /** The first is the primary one, which a desktop binds when it can bind only one. */
  readonly hotkeys: readonly BoundHotkey[];
  /** Kept when the slot is unbound. */
  readonly press: HotkeyPress | null;
}

const EMPTY: SlotRecord = { hotkeys: [], press: null };

/** Which hotkeys each slot holds. Slots stand in the order of their first use, dictation first. */
export class SlotTable {
  readonly #records = new Map<HotkeySlot, SlotRecord>();
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
    // Until the real one is bound, nobody else shall take what it will most likely be
    const likely = { hotkey: defaultHotkeyOf(platform), accelerator: null };
    this.set('dictation', { hotkeys: [likely], press: null });
  }

  get(slot: HotkeySlot): SlotRecord {
    return this.#records.get(slot) ?? EMPTY;
  }

  set(slot: HotkeySlot, record: SlotRecord): void {
    this.#records.set(slot, record);
  }

  clear(slot: HotkeySlot): void {
    if (this.#records.has(slot)) this.set(slot, { ...this.get(slot), hotkeys: [] });
  }

  slots(): HotkeySlot[] {
    return [...this.#records.keys()];
  }

  /** Those whose hotkeys do something. */
  boundSlots(): HotkeySlot[] {
    return this.slots().filter((slot) => this.get(slot).press !== null && this.get(slot).hotkeys.length > 0);
  }

  hotkeysOf(slot: HotkeySlot): string[] {
    return this.get(slot).hotkeys.map(({ hotkey }) => hotkey);
  }

  /** The first slot, apart from `except`, that answers to these keys, however they are written there. */
  findSlotByHotkey(hotkey: string, except?: HotkeySlot): HotkeySlot | null {
    const keys = this.identify(hotkey);
    const answers = (slot: HotkeySlot) => this.hotkeysOf(slot).some((held) => this.identify(held) === keys);
    return this.slots().find((slot) => slot !== except && answers(slot)) ?? null;
  }

  /** The same text for two hotkeys that are pressed with the same keys. */
  identify(hotkey: string): string {
    if (isGlobeLikeHotkey(hotkey)) return 'globe';
    let keys = isRightSideModifier(hotkey) ? hotkey : normalizeToAccelerator(hotkey);
    // Only a Mac has a Command key
    if (this.#platform !== 'darwin') keys = keys.replace(/\b(?:Command|Cmd)\b/gi, 'Super');
    return normalizeHotkey(keys, this.#platform).toLowerCase();
  }
}

/** The shell knows no sides: in a combination the right-hand key counts as the modifier. */
export function normalizeToAccelerator(hotkey: string): string {
  return hotkey
    .replace(/\bRight(?:Command|Cmd)\b/g, 'Command')
    .replace(/\bRight(?:Control|Ctrl)\b/g, 'Control')
    .replace(/\bRight(?:Alt|Option)\b/g, 'Alt')
    .replace(/\bRightShift\b/g, 'Shift');
}

import { sidedModifierToken } from '../../shared/hotkeys/hotkeyLabels.ts';
import type { Platform } from '../../shared/platform.ts';
import {
  heldModifiers,
  hotkeyFromKeyboardEvent,
  type KeyPress,
  type Modifier,
  modifierName,
} from './hotkeyFromKeyboardEvent.ts';

/** Shorter presses of modifiers alone are the beginning of something else. */
const MODIFIER_ONLY_HOLD_MS = 200;

/** The group is the modifier. Caps Lock belongs to them, though no hotkey holds it. */
const MODIFIER_KEY_CODES = /^(?:(Control|Meta|Alt|Shift)(?:Left|Right)|CapsLock)$/;

export type ChordOutcome =
  | { kind: 'hotkey'; hotkey: string }
  /** A left modifier was held alone, where only the right one can stand alone. */
  | { kind: 'lone-modifier'; key: string; alternative: string }
  | null;

/** Follows the keys that the user holds while a hotkey is recorded, and says when they make one. */
export class HotkeyChord {
  readonly #platform: Platform;
  /** The physical key that was last seen for each modifier. */
  readonly #sides = new Map<string, string>();
  #modifiers: Modifier[] = [];
  #startedAt: number | null = null;
  #isGlobeHeld = false;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Joined by "+", in the order of the platform's own menus. */
  get held(): string {
    const leadsTheRest = (modifier: Modifier) => Number(this.#platform === 'darwin' && modifier === 'Meta');
    const modifiers = this.#modifiers.toSorted((one, other) => leadsTheRest(other) - leadsTheRest(one));
    return [
      ...modifiers.map((modifier) => this.#sidedName(modifier)),
      ...(this.#isGlobeHeld ? ['Fn'] : []),
    ].join('+');
  }

  keyDown(press: KeyPress, now: number): ChordOutcome {
    this.#modifiers = heldModifiers(press);
    this.#startedAt ??= now;
    const [, modifier] = MODIFIER_KEY_CODES.exec(press.code) ?? [];
    if (modifier) this.#sides.set(modifier, press.code);
    const hotkey = hotkeyFromKeyboardEvent(press, this.#platform);
    return hotkey ? this.#finish(hotkey) : null;
  }

  keyUp({ code }: Pick<KeyPress, 'code'>, now: number): ChordOutcome {
    const wasHeld = now - (this.#startedAt ?? now) >= MODIFIER_ONLY_HOLD_MS;
    const outcome = MODIFIER_KEY_CODES.test(code) ? this.#judgeModifiers(wasHeld) : null;
    this.#forgetKeys();
    return outcome;
  }

  globeDown(): void {
    this.#isGlobeHeld = true;
  }

  globeUp(): ChordOutcome {
    const wasAlone = this.#isGlobeHeld;
    this.#isGlobeHeld = false;
    return wasAlone ? { kind: 'hotkey', hotkey: 'GLOBE' } : null;
  }

  reset(): void {
    this.#forgetKeys();
    this.#isGlobeHeld = false;
  }

  #judgeModifiers(wasHeld: boolean): ChordOutcome {
    const [first, ...others] = this.#modifiers;
    if (!first) return null;
    if (others.length > 0) {
      const names = this.#modifiers.map((modifier) => modifierName(modifier, this.#platform));
      return wasHeld ? this.#finish(names.join('+')) : null;
    }
    const key = this.#sidedName(first);
    if (key.startsWith('Right')) return this.#finish(key);
    if (!wasHeld || this.#isGlobeHeld) return null;
    return {
      kind: 'lone-modifier',
      key,
      alternative: sidedModifierToken(`${first}Right`, this.#platform) ?? key,
    };
  }

  #sidedName(modifier: Modifier): string {
    return (
      sidedModifierToken(this.#sides.get(modifier) ?? '', this.#platform) ??
      modifierName(modifier, this.#platform)
    );
  }

  #finish(keys: string): ChordOutcome {
    const hotkey = this.#isGlobeHeld ? `Fn+${keys}` : keys;
    this.reset();
    return { kind: 'hotkey', hotkey };
  }

  #forgetKeys(): void {
    this.#modifiers = [];
    this.#sides.clear();
    this.#startedAt = null;
  }
}

/*
 * Makes people with names, addresses and voice vectors from seeded dice, so that the same seed
 * gives the same cast. Voices share a common part that makes different people somewhat alike, and
 * a voice can be heard again at a chosen likeness.
 */
import { dot, unit } from '../../../../shared/speakers/voiceVector.ts';
import type { Dice } from './diceFor.ts';

export interface MadePerson {
  first: string;
  full: string;
  email: string;
  voice: Float32Array;
  /** By the user. */
  called: string;
}

const NAMES = [
  ['Ann', 'Lee'],
  ['Bruno', 'Katz'],
  ['Chiara', 'Orlandi'],
  ['Dmitri', 'Volkov'],
  ['Esther', 'Mbeki'],
  ['Fumiko', 'Sato'],
  ['Gunnar', 'Holm'],
  ['Hadiza', 'Bello'],
] as const;
const DIMENSION = 64;
/** What all voices have in common: two of them are 0.05 to 0.6 alike, as real ones are. */
const COMMON = 0.65;

const madeUnit = ({ normal }: Dice): Float32Array =>
  unit(Float32Array.from({ length: DIMENSION }, normal)) ?? new Float32Array(DIMENSION);

const sum = (one: Float32Array, other: Float32Array, share: number): Float32Array =>
  one.map((part, at) => part + (other[at] ?? 0) * share);

export function makePeople(dice: Dice, count: number): MadePerson[] {
  const common = madeUnit(dice);
  // A count above the eight names gives eight people.
  return NAMES.slice(0, count).map(([first, last]) => ({
    first,
    full: `${first} ${last}`,
    email: `${first}.${last}@firm.test`.toLowerCase(),
    voice: unit(sum(madeUnit(dice), common, COMMON)) ?? common,
    called: first,
  }));
}

/** The same voice in another recording, with this likeness. */
export function hearAgain(voice: Float32Array, likeness: number, dice: Dice): Float32Array {
  const noise = madeUnit(dice);
  // Takes away the part of the noise that points along the voice, which must have length 1 for
  // this to leave a right angle.
  const apart = unit(sum(noise, voice, -dot(noise, voice))) ?? noise;
  // With a likeness of 0.8 the other part weighs 0.6, and 0.64 + 0.36 keeps the length at 1.
  return sum(
    voice.map((part) => part * likeness),
    apart,
    Math.sqrt(1 - likeness ** 2),
  );
}

export const isNameOf = ({ first, full }: MadePerson, name: string | undefined): boolean =>
  [first, full].some((own) => own.toLowerCase() === name?.toLowerCase());

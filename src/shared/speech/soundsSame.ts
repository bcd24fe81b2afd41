/** What is written in several ways and spoken in one: "Stephen" and "Steven", "Maier" and "Meyer". */
const SAME_SOUND: readonly (readonly [letters: RegExp, sound: string])[] = [
  [/ph|v|w/g, 'f'],
  [/th|dt|d$/g, 't'],
  [/c(?=[eiy])|z/g, 's'],
  [/ck|[cq]/g, 'k'],
  [/x/g, 'ks'],
  [/y/g, 'i'],
  [/ai/g, 'ei'],
  [/ie|ee/g, 'i'],
  [/(?<=.)h/g, ''],
  [/(.)\1+/g, '$1'],
];

/** A name in small Latin letters as it is spoken. */
export const spokenName = (letters: string): string =>
  SAME_SOUND.reduce((sound, [pattern, letter]) => sound.replace(pattern, letter), letters);

/** Whether two names in small Latin letters differ in their spelling alone. */
export const soundsSame = (name: string, other: string): boolean => spokenName(name) === spokenName(other);

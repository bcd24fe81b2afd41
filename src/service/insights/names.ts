import { emailDomain, mailboxOf } from '../../shared/emailAddress.ts';

const SOUNDEX_LETTERS = ['BFPV', 'CGJKQSXZ', 'DT', 'L', 'MN', 'R'];
const SOUNDEX_LENGTH = 4;

/** Nobody says these aloud as the name of whom they work with. */
const MAIL_HOSTS: ReadonlySet<string> = new Set(
  'gmail googlemail yahoo ymail outlook hotmail live msn icloud me mac aol gmx mail yandex proton protonmail fastmail'.split(
    ' ',
  ),
);

/** In lower case, "é" as "e". */
const plainLetters = (text: string): string =>
  text
    .normalize('NFD')
    .toLowerCase()
    .replace(/[^a-z]/g, '');
const capitalized = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();
const soundexDigit = (letter: string): number =>
  SOUNDEX_LETTERS.findIndex((alike) => alike.includes(letter)) + 1;

/** Names that sound alike share a code. */
export function soundex(word: string): string {
  const [first, ...rest] = plainLetters(word).toUpperCase();
  if (!first) return '';
  const sounds = [first, ...rest.filter((letter) => !'HW'.includes(letter))].map(soundexDigit);
  const digits = sounds.filter((sound, index) => index > 0 && sound !== 0 && sound !== sounds[index - 1]);
  return (first + digits.join('')).slice(0, SOUNDEX_LENGTH).padEnd(SOUNDEX_LENGTH, '0');
}

/** "mlind" and "lind.mara" spell Mara Lind; "mara" alone does not. */
export function emailFitsName(mailbox: string, name: string): boolean {
  const [first, ...others] = name.split(/\s+/).map(plainLetters).filter(Boolean);
  const last = others.at(-1);
  if (!first || !last) return false;
  return [first + last, first[0] + last, first + last[0], last + first, last + first[0]].includes(
    plainLetters(mailbox),
  );
}

export function organisationNames(addresses: readonly string[]): string[] {
  const labels = addresses.map((address) => emailDomain(address).split('.')[0] ?? '');
  return [...new Set(labels)]
    .filter((label) => /^[a-z]{4,}$/.test(label) && !MAIL_HOSTS.has(label))
    .map(capitalized);
}

/** What the user is probably called, by their addresses and by what imported recordings call their owner. */
export function ownerNames(addresses: readonly string[], imported: readonly string[]): string[] {
  const spelled = addresses
    .flatMap((address) => mailboxOf(address).split(/[._-]+/))
    .filter((part) => /^[a-z]{3,}$/i.test(part))
    .map(capitalized);
  return [...new Map([...spelled, ...imported].map((name) => [name.toLowerCase(), name])).values()];
}

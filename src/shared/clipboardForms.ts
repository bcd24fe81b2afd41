/** What stands on a clipboard. */
export interface ClipboardContent {
  text?: string;
  /**
   * All else that was copied, by the names of its forms: formatted text, a picture, files, and what only the program
   * understands that it comes from.
   */
  forms?: Readonly<Record<string, Uint8Array>>;
  /** Clipboard histories leave it out, as a password manager asks them to. */
  isSecret?: true;
}

/** Plain text, under all names by which programs ask for it, the best first. */
export const TEXT_FORMS: readonly string[] = [
  'UTF8_STRING',
  'text/plain;charset=utf-8',
  'text/plain',
  'STRING',
];

/** `STRING` is the one old form that is not UTF-8. */
export const textEncodingOf = (form: string): 'latin1' | 'utf8' => (form === 'STRING' ? 'latin1' : 'utf8');

/**
 * The marks of a secret. KDE hands only names with a slash from X11 programs to native ones; its own history leaves out what
 * bears either.
 */
export const SECRET_MARKS: readonly string[] = [
  'x-kde-passwordManagerHint',
  'application/x-kde-syncselection',
];
/** Tells a text that only passes through from all that was copied. */
export const LENT = 'application/x-orvane-lent';

/** What bears it was no secret when it was copied: it was only given back so that clipboard histories leave it out. */
export const GIVEN_BACK = 'application/x-orvane-given-back';

/** A text on its way into another program. */
export const lentContent = (text: string): ClipboardContent => ({
  text,
  forms: { [LENT]: new TextEncoder().encode('lent') },
  isSecret: true,
});

/**
 * What goes back to the user and is no secret, but has no place in a clipboard's history. The mark is empty: beside an empty
 * clipboard it is the first thing that `wl-paste` finds.
 */
export const givenBackContent = (content: ClipboardContent): ClipboardContent => ({
  ...content,
  forms: { ...content.forms, [GIVEN_BACK]: new Uint8Array() },
  isSecret: true,
});

/** Whether it was offered as a secret. */
export const secrecyOf = (offered: readonly string[]): Pick<ClipboardContent, 'isSecret'> =>
  offered.some((name) => SECRET_MARKS.includes(name)) && !offered.includes(GIVEN_BACK)
    ? { isSecret: true }
    : {};

/** Under each name by which a program may ask for it. */
export function allForms({
  text,
  forms = {},
  isSecret,
}: ClipboardContent): Array<[name: string, bytes: Uint8Array]> {
  const bytesOf = (name: string, value: string) =>
    textEncodingOf(name) === 'utf8'
      ? new TextEncoder().encode(value)
      : Uint8Array.from(value, (character) => character.charCodeAt(0));
  const texts =
    text === undefined ? [] : TEXT_FORMS.map((name): [string, Uint8Array] => [name, bytesOf(name, text)]);
  const marks = isSecret
    ? SECRET_MARKS.map((name): [string, Uint8Array] => [name, bytesOf(name, 'secret')])
    : [];
  return [...texts, ...Object.entries(forms), ...marks];
}

/** Whether one of them may well be a copy of the other. */
export function isSameContent(one: ClipboardContent, other: ClipboardContent): boolean {
  const [{ forms = {} }, { forms: others = {} }] = [one, other];
  const shared = Object.entries(forms).filter(([name]) => name in others);
  const isOneKnown = Boolean(one.text) || shared.length > 0;
  const differs = shared.some(([name, bytes]) => bytes.length !== others[name]?.length);
  return one.text === other.text && isOneKnown && !differs;
}

/** Most programs make any number of these out of one picture, and each takes its time. */
const PIXELS =
  /^image\/(?:x-)?(?:png|bmp|ms-bmp|jpe?g|tiff?|gif|webp|avif|jxl|ico|icon|win-bitmap|tga|xpixmap|qoi)$/;
/** Good for one paste, which the reading would use up. The files stand there by their addresses as well. */
const SPENT_BY_READING = /^application\/vnd\.portal\./;
const MOST_FORMS = 40;

/**
 * Which of the offered forms have to be kept so that every program can paste what was copied, in the order of their worth.
 * The picture is the last: a program takes that before plain text, where its own forms are missing.
 */
export function formsWorthKeeping(offered: readonly string[]): string[] {
  const pictures = offered.filter((name) => PIXELS.test(name));
  const others = offered.filter(
    (name) =>
      name.includes('/') &&
      !name.startsWith('text/plain') &&
      !SECRET_MARKS.includes(name) &&
      name !== GIVEN_BACK &&
      !PIXELS.test(name) &&
      !SPENT_BY_READING.test(name),
  );
  const picture = pictures.find((name) => name === 'image/png') ?? pictures[0];
  return [...others.slice(0, MOST_FORMS), ...(picture ? [picture] : [])];
}

import { escapePattern } from '../../../shared/escapePattern.ts';

const REDACTED = '[redacted]';
const USER = '[user]';

/** The longest text that leaves the machine; more is cut. */
const MAX_STRING = 500;
/** A longer one cites a whole text of the user, and searching it would hold up the service. */
const LONGEST_SEARCHED = 10_000;
export const MAX_MESSAGE = 300;

interface ScrubOptions {
  /** For messages: also takes out whatever they quote, as that may be a title, a transcript or a file's name. */
  quotes?: boolean;
  max?: number;
}

/** Answers anything but a text unchanged. */
export type ScrubText = <Value>(value: Value, options?: ScrubOptions) => Value;

type Replacement = readonly [pattern: RegExp, by: string];

/** Built here from a kind of process and the reason of its end, so nothing in its quotes is the user's. */
const TRUSTED_MESSAGES = /^'[A-Za-z0-9_ -]{1,40}' process exited with '[A-Za-z0-9_-]{1,40}'$/;
export const isTrustedMessage = (text: string): boolean => TRUSTED_MESSAGES.test(text);

const OTHER_HOMES: readonly Replacement[] = [
  [/(\/Users\/)(?!Shared\b)[^/\\\s"'`<>:]+/g, `$1${USER}`],
  [/(\/home\/)[^/\\\s"'`<>:]+/g, `$1${USER}`],
  [/([a-z]:(?:\\\\|[\\/])+users(?:\\\\|[\\/])+)[^/\\\s"'`<>:]+/gi, `$1${USER}`],
];

const CREDENTIALS: readonly Replacement[] = [
  [/[A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}/g, '[email]'],
  [/\b(bearer|basic)\s+[A-Za-z0-9._~+/=-]{8,}/gi, `$1 ${REDACTED}`],
  [/\b(?:sk|pk|rk|phc|phx|gsk|xai)[-_][A-Za-z0-9_-]{12,}/g, '[secret]'],
  [/\b((?:https?|wss?|file|orvane-media|app):\/\/[^\s?#"'<>`]*)[?#][^\s"'<>`)]*/gi, `$1?${REDACTED}`],
];

const QUOTED: readonly Replacement[] = [
  [/"[^"\r\n]*"/g, `"${REDACTED}"`],
  [/“[^”\r\n]*”/g, `“${REDACTED}”`],
  [/„[^“”\r\n]*[“”]/g, `„${REDACTED}“`],
  [/‘[^’\r\n]*’/g, `‘${REDACTED}’`],
  [/«[^»\r\n]*»/g, `«${REDACTED}»`],
  [/‹[^›\r\n]*›/g, `‹${REDACTED}›`],
  [/「[^」\r\n]*」/g, `「${REDACTED}」`],
  [/『[^』\r\n]*』/g, `『${REDACTED}』`],
  [/`[^`\r\n]*`/g, `\`${REDACTED}\``],
  // An apostrophe within a word neither opens nor closes a quotation
  [/(^|[^\p{L}\p{N}])'(?:[^'\r\n]|'(?=[\p{L}\p{N}]))*'(?![\p{L}\p{N}])/gu, `$1'${REDACTED}'`],
];

/** What messages hold without quotation marks. A file's name may be a title, and blanks hide where its path ends. */
const UNQUOTED: readonly Replacement[] = [
  [/\b(Text|Value|Invalid response data): .*/s, `$1: ${REDACTED}`],
  [/(file:\/\/|\\\\|~[\\/]|\b[A-Za-z]:[\\/]|(?<![\p{L}\p{N}/])\/(?![\s/]))[^\r\n]*/gu, `$1${REDACTED}`],
];

const replaceAll = (text: string, replacements: readonly Replacement[]) =>
  replacements.reduce((rest, [pattern, by]) => rest.replace(pattern, by), text);

/** The parser's messages cite a piece of the text, whose own quotation marks and line breaks hide where it ends. */
function withoutParsedText(text: string): string {
  const end = text.lastIndexOf(' is not valid JSON');
  const start = text.slice(0, Math.max(0, end)).indexOf('"');
  return start < 0 ? text : `${text.slice(0, start)}"${REDACTED}"${text.slice(end)}`;
}

const withoutQuotes = (text: string): string =>
  isTrustedMessage(text) ? text : replaceAll(withoutParsedText(text), [...QUOTED, ...UNQUOTED]);

/** The longest first, as a shorter one may be a part of it. */
const longestFirst = (variants: string[]) =>
  [...new Set(variants)].filter(Boolean).sort((one, other) => other.length - one.length);

/** A path as messages, JSON and addresses write it. */
function homePatterns(homeDir: string): Replacement[] {
  const path = homeDir.replace(/[\\/]+$/, '');
  if (path.length < 2) return [];
  const forward = path.replaceAll('\\', '/');
  const backward = path.replaceAll('/', '\\');
  const doubled = backward.replaceAll('\\', '\\\\');
  const variants = [path, forward, backward, doubled, encodeURI(forward), encodeURIComponent(forward)];
  return longestFirst(variants).map((variant) => [new RegExp(escapePattern(variant), 'gi'), '~']);
}

/** An account name made of first and last name hides each of them on its own, too. */
function userPatterns(username: string): Replacement[] {
  const name = username.trim();
  const variants = [name, ...name.split(/[._\-\s]+/)].filter((part) => part.length >= 3);
  return longestFirst(variants).map((variant) => [
    new RegExp(`(?<![\\p{L}\\p{N}])${escapePattern(variant)}(?![\\p{L}\\p{N}])`, 'giu'),
    USER,
  ]);
}

export function createTextScrubber(homeDir: string, username: string): ScrubText {
  const patterns = [...homePatterns(homeDir), ...OTHER_HOMES, ...userPatterns(username), ...CREDENTIALS];
  const scrub = (text: string, { quotes = false, max = MAX_STRING }: ScrubOptions) => {
    if (text.length > LONGEST_SEARCHED) return REDACTED;
    const known = replaceAll(text, patterns);
    const clean = quotes ? withoutQuotes(known) : known;
    return clean.length > max ? `${clean.slice(0, max)}…[truncated]` : clean;
  };
  return (value, options = {}) =>
    typeof value === 'string' ? (scrub(value, options) as typeof value) : value;
}

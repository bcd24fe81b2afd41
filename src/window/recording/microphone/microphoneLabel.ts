const ALIAS_PREFIX = /^\s*(?:default|communications)\s*-\s*/i;
const TRAILING_MARKER = /\s*\((?:built[-\s]?in|default)\)\s*$/i;

/** One device's name as systems and browsers write it, made equal. */
export const normalizeMicrophoneLabel = (label?: string): string =>
  (label ?? '')
    .normalize('NFKC')
    .replace(ALIAS_PREFIX, '')
    .replace(TRAILING_MARKER, '')
    .replace(/\s+/g, ' ')
    .trim()
    .toLocaleLowerCase();

/** Letters and digits only. */
export const comparableLabel = (label?: string): string =>
  normalizeMicrophoneLabel(label).replace(/[^\p{L}\p{N}]/gu, '');

const BUILT_IN_WORDS = ['built-in', 'internal', 'macbook', 'integrated'];
const EXTERNAL_WORDS = [
  'bluetooth',
  'airpods',
  'wireless',
  'usb',
  'external',
  'headset',
  'webcam',
  'iphone',
  'ipad',
  'cell',
  'phone',
  'continuity',
];

/** In doubt an input is external: one taken for built-in by mistake would record the user from afar. */
export function isBuiltInMicrophone(label: string): boolean {
  const text = label.toLowerCase();
  const names = (words: readonly string[], within = text) => words.some((word) => within.includes(word));
  if (names(BUILT_IN_WORDS)) return true;
  return text.includes('microphone') && !names(EXTERNAL_WORDS, text.replaceAll('microphone', ' '));
}

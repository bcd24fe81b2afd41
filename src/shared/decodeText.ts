const MARKS = [
  { encoding: 'utf-16le', first: 0xff, second: 0xfe },
  { encoding: 'utf-16be', first: 0xfe, second: 0xff },
];

/** Spreadsheets do not only save UTF-8, but also UTF-16 and the code page of Western Windows. */
export function decodeText(bytes: Uint8Array): string {
  const mark = MARKS.find(({ first, second }) => bytes[0] === first && bytes[1] === second);
  const text = new TextDecoder(mark?.encoding).decode(bytes);
  // A UTF-8 text with a broken letter or two still has whole ones beyond ASCII
  const isWestern = text.includes('\uFFFD') && !/[^\0-\x7F\uFFFD]/.test(text);
  // Node takes this code page for Latin-1, unless it decodes a stream
  return isWestern ? new TextDecoder('windows-1252').decode(bytes, { stream: true }) : text;
}

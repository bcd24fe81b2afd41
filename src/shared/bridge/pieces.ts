// The browser's pipe breaks on a message of a hundred megabytes, which a long recording reaches. Long texts cross in
// pieces, one right after the other: a later message that overtook them could be undone by them.

/** Characters in one piece. While the service reads one, the browser carries the next: half the time that it takes in one. */
const pieceLength = 100_000;
const header = /^\+(\d+) (\d+)\/(\d+) /;

/** `number` tells apart the long texts that are under way at the same time. */
export function cutIntoPieces(text: string, number: number, length = pieceLength): string[] {
  if (text.length <= length) return [text];
  const parts: string[] = [];
  for (let start = 0; start < text.length; ) {
    let end = Math.min(start + length, text.length);
    const splitsPair = end < text.length && /[\ud800-\udbff]/.test(text.charAt(end - 1));
    if (splitsPair) end -= 1;
    parts.push(text.slice(start, end));
    start = end;
  }
  return parts.map((part, index) => `+${number} ${index + 1}/${parts.length} ${part}`);
}

/** Puts the pieces of one sender together again. */
export class PieceJoiner {
  readonly #begun = new Map<string, string[]>();

  /** The whole text once its last piece is there, null until then. */
  add(text: string): string | null {
    const match = text.startsWith('+') ? header.exec(text) : null;
    if (!match) return text;
    const [head, number = '', place, count] = match;
    if (place === '1') this.#begun.set(number, []);
    const parts = this.#begun.get(number);
    // The rest of a text whose beginning went to the document before this one.
    if (!parts || parts.length !== Number(place) - 1) return null;
    parts.push(text.slice(head.length));
    if (place !== count) return null;
    this.#begun.delete(number);
    return parts.join('');
  }

  clear(): void {
    this.#begun.clear();
  }
}

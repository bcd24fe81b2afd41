function parse(message: string): unknown {
  try {
    return JSON.parse(message);
  } catch {
    return undefined;
  }
}

const textOf = (result: unknown): unknown => Object(result).text;

/** Reads the offline server's answer: a record with the text, or the text alone. */
export function parseOfflineMessage(message: string): string {
  const text = textOf(parse(message));
  return (typeof text === 'string' ? text : message).trim();
}

/** Puts together what the online server hears: the finished segments, and the one that is still being spoken. */
export class OnlineAccumulator {
  /** In the order in which they first arrived. */
  readonly #finished = new Map<unknown, string>();
  #partial: { text: string; segment: unknown } = { text: '', segment: undefined };

  get text(): string {
    return [...this.#finished.values(), this.#partial.text].filter(Boolean).join(' ');
  }

  /** Takes one message of the server and answers the text so far. */
  push(message: string): string {
    const parsed = parse(message);
    // Plain text in place of a record is a partial result.
    const result = Object(parsed === undefined ? { text: message } : parsed);
    const text = String(textOf(result) ?? '').trim();
    if (text) this.#take(text, result.segment ?? undefined, result.is_final === true);
    return this.text;
  }

  #take(text: string, segment: unknown, isFinal: boolean): void {
    if (!isFinal) {
      // A late partial result would repeat what is finished.
      this.#partial = { text: this.#finished.has(segment) ? '' : text, segment };
      return;
    }
    // Without a number it is a segment of its own.
    this.#finished.set(segment ?? Symbol('segment'), text);
    if (this.#partial.segment === undefined || this.#partial.segment === segment) {
      this.#partial = { text: '', segment: undefined };
    }
  }
}

import { parseJson } from '../../../shared/looseJson.ts';

const textOf = (result: unknown): unknown => Object(result).text;

/** Reads the offline server's answer: a record with the text, or the text alone. */
export function parseOfflineMessage(message: string): string {
  const text = textOf(parseJson(message));
  return (typeof text === 'string' ? text : message).trim();
}

/** Puts together what the online server hears: the finished segments, and the one that is still being spoken. */
export function createOnlineAccumulator() {
  /** In the order in which they first arrived. */
  const finished = new Map<unknown, string>();
  const none = { text: '', segment: undefined as unknown };
  let partial = none;

  const take = (text: string, segment: unknown, isFinal: boolean) => {
    if (!isFinal) {
      // A late partial result would repeat what is finished.
      partial = { text: finished.has(segment) ? '' : text, segment };
      return;
    }
    // Without a number it is a segment of its own.
    finished.set(segment ?? Symbol('segment'), text);
    if (partial.segment === undefined || partial.segment === segment) partial = none;
  };
  return {
    get text(): string {
      return [...finished.values(), partial.text].filter(Boolean).join(' ');
    },
    /** Takes one message of the server and answers the text so far. */
    push(message: string): string {
      const parsed = parseJson(message);
      // Plain text in place of a record is a partial result.
      const result = Object(parsed === undefined ? { text: message } : parsed);
      const text = String(textOf(result) ?? '').trim();
      if (text) take(text, result.segment ?? undefined, result.is_final === true);
      return this.text;
    },
  };
}

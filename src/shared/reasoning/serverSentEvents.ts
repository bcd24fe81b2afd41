import { parseJson } from '../looseJson.ts';

interface ServerSentEvent {
  event: string;
  data: string;
}

interface SseParser {
  /** The events that this text completes. */
  push(text: string): ServerSentEvent[];
  /** The last event of a stream that ends without an empty line. */
  flush(): ServerSentEvent[];
}

/** A carriage return at the very end may be the first half of a pair. */
const LINE_BREAK = /\r\n|\n|\r(?!$)/;

export function createSseParser(): SseParser {
  let unfinishedLine = '';
  let name = '';
  let data: string[] = [];

  function takeLine(line: string): ServerSentEvent[] {
    if (line === '') {
      const events = data.length > 0 ? [{ event: name || 'message', data: data.join('\n') }] : [];
      name = '';
      data = [];
      return events;
    }
    const [, field, value = ''] = /^([^:]*)(?:: ?(.*))?$/s.exec(line) ?? [];
    if (field === 'data') data.push(value);
    else if (field === 'event') name = value;
    return [];
  }

  function push(text: string): ServerSentEvent[] {
    const lines = (unfinishedLine + text).split(LINE_BREAK);
    unfinishedLine = lines.pop() ?? '';
    return lines.flatMap(takeLine);
  }

  return { push, flush: () => push('\n\n') };
}

/** Some servers put several documents into one event, one a line. */
export function parseSsePayloads(data: string): unknown[] {
  const whole = parseJson(data);
  if (whole !== undefined) return [whole];
  return data
    .split('\n')
    .map(parseJson)
    .filter((payload) => payload !== undefined);
}

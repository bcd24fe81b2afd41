import { appendFileSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join, parse } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { LogMeetingEvent } from './records.ts';

export interface DiagnosticsLogOptions {
  /** Without one nothing is written. */
  directory?: string | null;
  fileName?: string;
  maxBytes?: number;
  /** The live file counts. */
  filesKept?: number;
  now?: () => number;
}

const LONGEST_STRING = 160;
const DEEPEST_NESTING = 3;
const LONGEST_LIST = 20;
const CONTENT_KEYS = new Set(
  `text transcript words segments content title summary audio buffer pcm speakerName displayName attendees
   participants email`.split(/\s+/),
);

/** What may stand in the log of a value: no words that were spoken, no sound, no names. Undefined drops it. */
export function sanitize(value: unknown, depth = 0): unknown {
  if (value === null || typeof value === 'boolean') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value === 'string') {
    return value.length > LONGEST_STRING ? `${value.slice(0, LONGEST_STRING)}…` : value;
  }
  if (typeof value !== 'object' || depth >= DEEPEST_NESTING) return undefined;
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return undefined;
  if (Array.isArray(value)) {
    const items = value.slice(0, LONGEST_LIST).map((item) => sanitize(item, depth + 1));
    return items.filter((item) => item !== undefined);
  }
  const members = Object.entries(value)
    .filter(([key]) => !CONTENT_KEYS.has(key))
    .map(([key, member]) => [key, sanitize(member, depth + 1)]);
  return Object.fromEntries(members.filter(([, member]) => member !== undefined));
}

/** One JSON line for each notable step of a meeting, written always, so that a lost recording can be explained. */
export class MeetingDiagnosticsLog {
  readonly #options: Required<DiagnosticsLogOptions>;

  constructor(options: DiagnosticsLogOptions = {}) {
    const defaults = { directory: null, fileName: 'meetings.log', maxBytes: 512 * 1024, filesKept: 3 };
    this.#options = { ...defaults, now: Date.now, ...options };
  }

  get filePath(): string | null {
    return this.#options.directory ? this.#pathOf(0) : null;
  }

  /** Never fails: a recording matters more than its log. */
  readonly log: LogMeetingEvent = (event, fields = {}) =>
    attempt(() => this.#append(event, fields), undefined);

  #append(event: string, fields: object): void {
    const { directory, maxBytes, now } = this.#options;
    if (!directory) return;
    mkdirSync(directory, { recursive: true });
    const head = { t: new Date(now()).toISOString(), event };
    const line = `${JSON.stringify(Object.assign(head, sanitize(fields)))}\n`;
    const size = statSync(this.#pathOf(0), { throwIfNoEntry: false })?.size ?? 0;
    if (size > 0 && size + Buffer.byteLength(line) > maxBytes) this.#rotate();
    appendFileSync(this.#pathOf(0), line);
  }

  #rotate(): void {
    const oldest = Math.max(1, this.#options.filesKept) - 1;
    attempt(() => rmSync(this.#pathOf(oldest), { force: true }), undefined);
    for (let index = oldest; index > 0; index--) {
      attempt(() => renameSync(this.#pathOf(index - 1), this.#pathOf(index)), undefined);
    }
  }

  #pathOf(index: number): string {
    const { name, ext } = parse(this.#options.fileName);
    return join(this.#options.directory ?? '', index === 0 ? name + ext : `${name}.${index}${ext}`);
  }
}

import { readFileSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { replaceFile } from '../files/replaceFile.ts';

const HEADER = '# Orvane Environment Variables';
const LINE = /^\s*(?:export\s+)?([\w.-]+)(\s*)=(.*)$/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: a line break would start a variable of its own
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;
/** Far longer than any setting. Every child process inherits them, and none starts with one of 128 kB. */
const LONGEST_VALUE = 10_000;

/** Whether the settings file and the environment of a process can hold it. */
export const isSettingValue = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST_VALUE && !CONTROL_CHARACTER.test(value);

/** Everything after the first "=" is the value as it stands: a hotkey may hold "#" or a quote. */
export function parseEnvironment(text: string): Map<string, string> {
  const variables = new Map<string, string>();
  for (const line of text.split(/\r?\n/)) {
    const [, key, blanks, value = ''] = line.match(LINE) ?? [];
    // Only a line typed by hand has blanks around its "=".
    if (key) variables.set(key, blanks ? value.trim() : value);
  }
  return variables;
}

export function formatEnvironment(
  variables: Iterable<readonly [key: string, value: string | undefined]>,
): string {
  const lines = [HEADER];
  for (const [key, value] of variables) {
    if (value && isSettingValue(value)) lines.push(`${key}=${value}`);
  }
  return `${lines.join('\n')}\n`;
}

export function withoutKeys(text: string, keys: readonly string[]): string {
  return text
    .split('\n')
    .filter((line) => !keys.includes(line.trimEnd().match(LINE)?.[1] ?? ''))
    .join('\n');
}

/** Reads a file that may be missing; any failure gives no variables. */
export function readEnvironmentSync(path: string): Map<string, string> {
  try {
    return parseEnvironment(readFileSync(path, 'utf8'));
  } catch {
    return new Map();
  }
}

/** Takes from the files only what is still unset or empty; the first file that names a variable decides. */
export function fillEnvironment(
  paths: readonly string[],
  env: Record<string, string | undefined> = process.env,
): void {
  for (const path of paths) {
    for (const [key, value] of readEnvironmentSync(path)) env[key] ||= value;
  }
}

/** The settings file. All its writers take turns, each with the text that the one before has left. */
export class EnvironmentFile {
  readonly path: string;
  readonly #envWriteQueue = new SerialQueue();

  constructor(path: string) {
    this.path = path;
  }

  /** `change` gets the present text, null when there is none, and answers the new one, or null to leave it alone. */
  edit(change: (text: string | null) => string | null | Promise<string | null>): Promise<void> {
    return this.#envWriteQueue.run(async () => {
      const text = await change(await this.#read());
      if (text !== null) await replaceFile(this.path, text);
    });
  }

  remove(): Promise<void> {
    return this.#envWriteQueue.run(() => rm(this.path, { force: true }));
  }

  /** Settles when every write so far has ended. */
  idle(): Promise<void> {
    return this.#envWriteQueue.idle();
  }

  async #read(): Promise<string | null> {
    try {
      return await readFile(this.path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
      throw error;
    }
  }
}

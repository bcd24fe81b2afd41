// An outside knowledge-base tool lists its spaces in a file, so that the label editor can offer them.
import { constants, type FileHandle, lstat, open } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { KbSpaceHint, KbSpacesHint } from '../../shared/bridge/labelRecords.ts';
import { MAX_KB_SPACE_LENGTH } from '../../shared/labels/labelLimits.ts';
import { fieldsOf, parseJson, recordsOf, textOf } from '../../shared/looseJson.ts';

const HINT_VERSION = 1;
const MAX_HINT_BYTES = 256 * 1024;
const MAX_SPACES = 1000;

/** Opening a pipe would wait for its writer for ever. */
const OPEN_PLAIN_FILE = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);

export const getKbSpacesHintPath = (): string => join(homedir(), '.orvane', 'kb-spaces.json');

/** A longer one could never match a label's space. */
function nameOrNull(value: unknown): string | null {
  const text = textOf(value).trim();
  return text && text.length <= MAX_KB_SPACE_LENGTH ? text : null;
}

/** Null for a text that is not the tool's. */
export function parseKbSpacesHint(text: string): KbSpaceHint[] | null {
  const { version, spaces } = fieldsOf(parseJson(text));
  if (version !== HINT_VERSION || !Array.isArray(spaces)) return null;
  const byKey = new Map<string, KbSpaceHint>();
  for (const entry of recordsOf(spaces.slice(0, MAX_SPACES))) {
    const [id, slug] = [nameOrNull(entry.id), nameOrNull(entry.slug)];
    const key = (slug ?? id)?.toLowerCase();
    if (key && !byKey.has(key))
      byKey.set(key, { id, slug, name: nameOrNull(entry.name), private: entry.private === true });
  }
  return [...byKey.values()];
}

/** The open file is checked, so that it cannot be swapped between the check and the read. */
async function readOwnFile(file: FileHandle, path: string): Promise<string> {
  const stats = await file.stat();
  const isOwn = stats.uid === (process.getuid?.() ?? stats.uid);
  if (!stats.isFile() || !isOwn || stats.size > MAX_HINT_BYTES || (await lstat(path)).isSymbolicLink())
    return '';
  const { buffer, bytesRead } = await file.read(Buffer.alloc(stats.size), 0, stats.size, 0);
  return buffer.toString('utf8', 0, bytesRead);
}

/** Whatever is unexpected reads as no hint. */
export async function readKbSpacesHint(path = getKbSpacesHintPath()): Promise<KbSpacesHint> {
  const text = await open(path, OPEN_PLAIN_FILE)
    .then((file) => readOwnFile(file, path).finally(() => file.close().catch(() => undefined)))
    .catch(() => '');
  const spaces = parseKbSpacesHint(text);
  return { available: spaces !== null, spaces: spaces ?? [] };
}

import { existsSync } from 'node:fs';
import { type FileHandle, open, realpath } from 'node:fs/promises';
import { sep } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { PageRequest, PageResponse } from '../../../shell/index.ts';
import { positiveIdOrNull } from '../../storage/values.ts';
import type { MeetingAudioArchive } from './meetingAudioArchive.ts';
import { type MeetingPlayback, playbackPath } from './meetingPlayback.ts';

/** Half a minute of sound. A jump is heard only once its whole answer has crossed the browser's pipe. */
const LARGEST_ANSWER = 1 << 18;
const NOT_FOUND: PageResponse = { status: 404, headers: { 'Content-Type': 'text/plain' } };
const AUDIO_HEADERS = { 'Content-Type': 'audio/mp4', 'Accept-Ranges': 'bytes', 'Cache-Control': 'no-cache' };

type MediaRequest = Pick<PageRequest, 'url' | 'method' | 'headers'>;

export interface MeetingMediaNeeds {
  archive: Pick<MeetingAudioArchive, 'root' | 'read'>;
  playback: Pick<MeetingPlayback, 'ensureSession'>;
}

/** First and last byte. Null asks for the whole file, as do several ranges, which no player asks for. */
export function parseRange(
  header: string | undefined,
  size: number,
): [number, number] | 'unsatisfiable' | null {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? [];
  if (!from && !to) return null;
  const first = from ? Number(from) : Math.max(0, size - Number(to));
  const last = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return first > last ? 'unsatisfiable' : [first, last];
}

/** Serves the playback files to the windows' players. */
export function createMediaProtocolHandler(
  needs: MeetingMediaNeeds,
): (request: MediaRequest) => Promise<PageResponse> {
  return async (request) => {
    if (!['GET', 'HEAD'].includes(request.method)) return { status: 405, headers: { Allow: 'GET, HEAD' } };
    const file = await openPlayback(request.url, needs).catch(() => null);
    return file ? answerFrom(file, request).finally(() => file.close()) : NOT_FOUND;
  };
}

/** No address carries a path of its own: it names a session that the note lists, or nothing. */
async function openPlayback(url: URL, { archive, playback }: MeetingMediaNeeds): Promise<FileHandle | null> {
  const [, note, name = ''] = /^\/meeting\/([1-9]\d{0,15})\/([^/]+)$/.exec(url.pathname) ?? [];
  const noteId = positiveIdOrNull(Number(note));
  const fileName = attempt(() => decodeURIComponent(name), '');
  const session = noteId && archive.read(noteId)?.sessions.find(({ id }) => `${id}.m4a` === fileName);
  if (!noteId || !session) return null;
  if (!existsSync(playbackPath(session))) await playback.ensureSession(noteId, session);
  const [root, path] = await Promise.all([realpath(archive.root), realpath(playbackPath(session))]);
  return path.startsWith(root + sep) ? open(path) : null;
}

async function answerFrom(file: FileHandle, { method, headers }: MediaRequest): Promise<PageResponse> {
  const facts = await file.stat();
  if (!facts.isFile()) return NOT_FOUND;
  const { size } = facts;
  const range = parseRange(headers.range, size);
  if (range === 'unsatisfiable') {
    return { status: 416, headers: { ...AUDIO_HEADERS, 'Content-Range': `bytes */${size}` } };
  }
  const [first, last] = range ?? [0, size - 1];
  const length = Math.min(last - first + 1, LARGEST_ANSWER);
  const isPart = range !== null || length < size;
  const hasBody = method === 'GET' && length > 0;
  return {
    status: isPart ? 206 : 200,
    headers: {
      ...AUDIO_HEADERS,
      'Content-Length': String(length),
      ...(isPart && { 'Content-Range': `bytes ${first}-${first + length - 1}/${size}` }),
    },
    ...(hasBody && { body: (await file.read(Buffer.alloc(length), 0, length, first)).buffer }),
  };
}

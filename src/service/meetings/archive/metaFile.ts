/*
 * Reads and writes the meta.json in a note's audio folder. Both directions pass through normalise,
 * which rebuilds the loosely typed content field by field and drops or replaces entries that do
 * not fit. Folder and track paths are worked out from the note's folder at that point and taken
 * out again before writing, so the stored file holds only bare file names. Everything here is
 * synchronous.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import { type Fields, fieldsOf, numberOrNull, textOrNull } from '../../../shared/looseJson.ts';
import {
  type ArchivedSession,
  type ArchivedTrack,
  earliestStart,
  LEGACY_SESSION_ID,
  type MeetingAudioMeta,
  type PendingReprocessRequest,
  type StoredPipeline,
  TRACKS,
  type TrackGap,
  tracksOf,
} from '../../../shared/meetings/audioMeta.ts';
import { isLanguageChoice, isSpeakerCount, isWellFormedId } from '../../../shared/meetings/engineIds.ts';
import { isPlainObject, positiveIdOrNull } from '../../storage/values.ts';

export const META_FILE = 'meta.json';
const ARCHIVE_VERSION = 2;
export const DEFAULT_SAMPLE_RATE = 24_000;

const SESSION_ID_PATTERN = /^\d{1,16}(-\d{1,3})?$/;
const MAX_REQUEST_ID_LENGTH = 64;

/**
 * Digits with an optional short suffix, such as 1800000000000-2, or the legacy id. A pattern
 * without dots or slashes keeps the id a single folder name inside sessions.
 */
const isSessionId = (id: unknown): id is string =>
  id === LEGACY_SESSION_ID || (typeof id === 'string' && SESSION_ID_PATTERN.test(id));

export function sessionFolder(noteDir: string, sessionId: string): string {
  if (!isSessionId(sessionId)) throw new Error(`Invalid meeting audio session id: ${sessionId}`);
  // The legacy session has no folder of its own: its files lie directly in the note's folder.
  return sessionId === LEGACY_SESSION_ID ? noteDir : join(noteDir, 'sessions', sessionId);
}

/** Null when the file is missing or damaged: the note then counts as having no audio. */
export function readMetaFile(noteDir: string, noteId: number): MeetingAudioMeta | null {
  const stored: unknown = attempt(() => JSON.parse(readFileSync(join(noteDir, META_FILE), 'utf8')), null);
  return typeof stored === 'object' && stored !== null ? normalise(fieldsOf(stored), noteDir, noteId) : null;
}

/** Never waits, so that no change of the same note can come between a read and its write. */
export function writeMetaFile(noteDir: string, noteId: number, held: object): MeetingAudioMeta {
  // Fields that normalise does not know are lost here, so a new field must be added there to
  // survive a write.
  const meta = normalise({ ...held }, noteDir, noteId);
  meta.createdAt ??= new Date().toISOString();
  const sessions = meta.sessions.map(({ dir: _dir, ...session }) => ({
    ...session,
    tracks: Object.fromEntries(tracksOf(session).map(([kind, { path: _path, ...track }]) => [kind, track])),
  }));
  const path = join(noteDir, META_FILE);
  mkdirSync(noteDir, { recursive: true });
  // The content is flushed to disk under another name before the rename swaps it in, so an
  // interrupted write leaves the old file in place instead of half a new one.
  writeFileSync(`${path}.tmp`, JSON.stringify({ ...meta, sessions }, null, 2), { flush: true });
  renameSync(`${path}.tmp`, path);
  return meta;
}

function normalise(stored: Fields, noteDir: string, noteId: number): MeetingAudioMeta {
  const { reprocessedAt, reprocessSkipped } = stored as Partial<MeetingAudioMeta>;
  const pendingRequest = persistedRequest(fieldsOf(stored.pendingRequest));
  // A note that another database numbered, too, was split into notes of other numbers
  const isRenumbered = (stored.noteId ?? noteId) !== noteId;
  const splitNoteId = isRenumbered ? null : positiveIdOrNull(stored.splitNoteId);
  const splitFrom = splitOriginOf(stored, isRenumbered);
  // Spreading false or null adds nothing, so these optional fields stay absent instead of being
  // stored as null. The version is set, not copied: a version 1 file becomes version 2 at its next
  // write.
  return {
    version: ARCHIVE_VERSION,
    noteId,
    sampleRate: numberOrNull(stored.sampleRate) ?? DEFAULT_SAMPLE_RATE,
    createdAt: textOrNull(stored.createdAt),
    ...(typeof stored.secondsBefore === 'number' && { secondsBefore: stored.secondsBefore }),
    ...(splitFrom && { splitFrom }),
    ...(reprocessedAt && { reprocessedAt }),
    ...(reprocessSkipped && { reprocessSkipped }),
    ...(isPlainObject(stored.pipeline) && { pipeline: persistedPipeline(stored.pipeline) }),
    ...(pendingRequest && { pendingRequest }),
    ...(typeof stored.passBegunAt === 'string' && { passBegunAt: stored.passBegunAt }),
    ...(splitNoteId && { splitNoteId }),
    sessions: storedSessions(stored)
      .flatMap((session) => sessionOf(session, noteDir) ?? [])
      .sort((first, second) => (first.startedAt ?? 0) - (second.startedAt ?? 0)),
  };
}

function splitOriginOf({ splitFrom }: Fields, isRenumbered: boolean): MeetingAudioMeta['splitFrom'] {
  const origin = splitFrom as MeetingAudioMeta['splitFrom'];
  // The origin's number comes from the other database and could match an unrelated note here, so 0
  // takes its place: a file of note 7 read as note 12 keeps its origin, with noteId 0.
  return origin && isRenumbered ? { ...origin, noteId: 0 } : origin;
}

/** Version 1 knew one session only, and named its tracks at the top. */
function storedSessions({ sessions, tracks }: Fields): Fields[] {
  return Array.isArray(sessions) ? sessions.map(fieldsOf) : [{ id: LEGACY_SESSION_ID, tracks }];
}

function sessionOf(stored: Fields, noteDir: string): ArchivedSession | null {
  const { id, archivedAt } = stored;
  const callEndedAt = numberOrNull(stored.callEndedAt);
  // An invalid id is turned away before sessionFolder, which would throw and cost the note its
  // other sessions.
  if (!isSessionId(id)) return null;
  const dir = sessionFolder(noteDir, id);
  const tracks: ArchivedSession['tracks'] = {};
  for (const kind of TRACKS) {
    const track = persistedTrack(fieldsOf(fieldsOf(stored.tracks)[kind]), dir);
    if (track) tracks[kind] = track;
  }
  if (!tracks.system && !tracks.mic) return null;
  return {
    id,
    startedAt: numberOrNull(stored.startedAt) ?? earliestStart({ tracks }),
    ...(typeof archivedAt === 'string' && { archivedAt }),
    ...persistedText(fieldsOf(stored.text)),
    ...(callEndedAt !== null && { callEndedAt }),
    ...(stored.systemAudio === 'none' && { systemAudio: 'none' as const }),
    ...(stored.source === 'upload' && { source: 'upload' as const }),
    tracks,
    dir,
  };
}

const persistedText = ({ by, isWhole }: Fields): Pick<ArchivedSession, 'text'> =>
  typeof by === 'string' ? { text: { by, isWhole: isWhole === true } } : {};

function persistedTrack(stored: Fields, dir: string): ArchivedTrack | null {
  // No entry can name a file outside of its session's folder.
  const file = basename(textOrNull(stored.file) ?? '');
  // basename cuts ../7/mic.m4a down to mic.m4a, but gives back . and .. as they are, and those
  // name folders.
  if (['', '.', '..'].includes(file)) return null;
  const gaps = Array.isArray(stored.gaps) ? stored.gaps.map(fieldsOf).flatMap(gapOf) : [];
  // A missing start stays null and a missing length becomes 0; evaluateSessionCoverage later
  // refuses such a microphone as mic-start-unknown or mic-empty.
  return {
    file,
    format: stored.format === 's16le' ? 's16le' : 'm4a',
    startedAt: numberOrNull(stored.startedAt),
    durationSeconds: numberOrNull(stored.durationSeconds) ?? 0,
    ...(gaps.length > 0 && { gaps }),
    path: join(dir, file),
  };
}

/**
 * Returns a list so that flatMap drops a bad gap. A negative start moves to 0 while the length
 * stays: 5 seconds at -2 become 5 seconds at 0.
 */
function gapOf(stored: Fields): TrackGap[] {
  const [at, seconds] = [numberOrNull(stored.at), numberOrNull(stored.seconds)];
  return at !== null && seconds !== null && seconds > 0 ? [{ at: Math.max(0, at), seconds }] : [];
}

function persistedPipeline(stored: Fields): StoredPipeline {
  const { engineId, model, diarizerId, numSpeakers, ranAt, speakerIds } = stored;
  // Pairs are judged one by one: a value must look like speaker_12, and a pair that does not fit
  // is left out without losing the rest.
  const ids = Object.entries(fieldsOf(speakerIds)).filter(
    (entry): entry is [string, string] =>
      /^[a-z0-9_]{1,64}$/.test(entry[0]) && /^speaker_\d{1,4}$/.test(textOrNull(entry[1]) ?? ''),
  );
  return {
    engineId: isWellFormedId(engineId) ? engineId : null,
    ...(isWellFormedId(model) && { model }),
    diarizerId: isWellFormedId(diarizerId) ? diarizerId : null,
    numSpeakers: isSpeakerCount(numSpeakers) ? numSpeakers : null,
    ranAt: textOrNull(ranAt),
    ...(ids.length > 0 && { speakerIds: Object.fromEntries(ids) }),
  };
}

/**
 * Without a text id there is no request. Malformed optional fields are left out singly, and each
 * redo flag counts only if it is exactly true.
 */
function persistedRequest(stored: Fields): PendingReprocessRequest | null {
  const { id, engineId, diarizerId, numSpeakers, language } = stored;
  if (typeof id !== 'string') return null;
  const redo = fieldsOf(stored.redo);
  // numSpeakers keeps three states apart: a count, null, and absent, which is also what a
  // malformed value becomes.
  return {
    id: id.slice(0, MAX_REQUEST_ID_LENGTH),
    redo: { words: redo.words === true, speakers: redo.speakers === true },
    requestedAt: textOrNull(stored.requestedAt),
    ...(isWellFormedId(engineId) && { engineId }),
    ...(stored.skipSpeakers === true && { skipSpeakers: true as const }),
    ...(isWellFormedId(diarizerId) && { diarizerId }),
    ...((numSpeakers === null || isSpeakerCount(numSpeakers)) && { numSpeakers }),
    ...(isLanguageChoice(language) && { language }),
  };
}

import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type MeetingAudioMeta, secondsBetween, timelineOrigin } from '../../../shared/meetings/audioMeta.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { toBlob } from '../../../shared/speakers/voiceVector.ts';
import { replaceFile } from '../../core/files/replaceFile.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { parseJsonObject } from '../../storage/values.ts';
import type { ReadAudioMeta } from '../matching/noteCalendarContext.ts';
import { readTranscript, type Transcript } from '../storedTranscript.ts';
import { CALL_SPEAKER_PREFIX, type CallTurn, embedCallSpeakers } from './meetingSpeakerEmbeddings.ts';
import { type Embed, SAMPLE_RATE } from './speakerEmbeddings.ts';

/** Another number has the fingerprints of all notes computed anew. */
export const FINGERPRINT_VERSION = 2;
export const STATE_FILE = 'speaker-fingerprints.json';

/** What whoever keeps the meetings' audio adds to a run. */
export interface RefreshHelp {
  /** The 16 kHz mono samples of an archived track. */
  readTrack(path: string): Promise<Int16Array>;
  /** Settles when no meeting is being recorded. */
  waitIdle?(): Promise<unknown>;
  log?(event: string, fields: Record<string, unknown>): void;
}

interface RefreshNeeds extends RefreshHelp {
  database: Pick<DatabaseManager, 'notes' | 'speakers'>;
  readAudioMeta: ReadAudioMeta;
  userData: string;
  embed: Embed;
}

interface NoteToRefresh extends Pick<RefreshNeeds, 'readTrack' | 'embed'> {
  meta: MeetingAudioMeta;
  transcript: Transcript;
  speakers: readonly string[];
}

/** The earliest first, each with the seconds from the note's origin to its start. */
function callTracks(meta: MeetingAudioMeta): Array<{ offset: number; path: string }> {
  const origin = timelineOrigin(meta);
  return meta.sessions
    .flatMap(({ tracks: { system } }) =>
      system && system.startedAt !== null
        ? [{ offset: secondsBetween(origin, system.startedAt), path: system.path }]
        : [],
    )
    .sort((a, b) => a.offset - b.offset);
}

const trackSegments = ({ transcript, speakers }: NoteToRefresh, offset: number, until: number): CallTurn[] =>
  transcript.flatMap(({ speaker, timestamp = Number.NaN, endTimestamp = Number.NaN }) =>
    speaker &&
    speakers.includes(speaker) &&
    timestamp >= offset &&
    timestamp < until &&
    Number.isFinite(endTimestamp)
      ? [
          {
            speaker: CALL_SPEAKER_PREFIX + speaker,
            timestamp: timestamp - offset,
            end: endTimestamp - offset,
          },
        ]
      : [],
  );

/** Each speaker's fingerprint comes from the recording in which they talked longest. */
export async function refreshNoteFingerprints(note: NoteToRefresh): Promise<Map<string, Float32Array>> {
  const best = new Map<string, { seconds: number; fingerprint: Float32Array }>();
  const tracks = callTracks(note.meta);
  for (const [position, { offset, path }] of tracks.entries()) {
    const segments = trackSegments(note, offset, tracks[position + 1]?.offset ?? Number.POSITIVE_INFINITY);
    if (segments.length === 0 || !existsSync(path)) continue;
    const track = {
      segments,
      samples: await note.readTrack(path),
      sampleRate: SAMPLE_RATE,
      embed: note.embed,
    };
    for (const [speaker, fingerprint] of await embedCallSpeakers(track)) {
      const own = segments.filter((turn) => turn.speaker === speaker);
      const seconds = own.reduce((sum, { timestamp, end }) => sum + end - timestamp, 0);
      if (seconds > (best.get(speaker)?.seconds ?? 0)) best.set(speaker, { seconds, fingerprint });
    }
  }
  return new Map(
    [...best].map(([speaker, { fingerprint }]) => [speaker.slice(CALL_SPEAKER_PREFIX.length), fingerprint]),
  );
}

async function refreshNote(needs: RefreshNeeds, noteId: number): Promise<'refreshed' | 'skipped' | 'failed'> {
  const { database, readAudioMeta, log } = needs;
  const note = database.notes.getNote(noteId);
  const meta = readAudioMeta(noteId);
  const speakers = database.speakers.getNoteSpeakerEmbeddings(noteId).map(({ speaker_id }) => speaker_id);
  const transcript = readTranscript(note?.transcript) ?? [];
  if (!note || note.deleted_at || !meta || speakers.length === 0 || transcript.length === 0) return 'skipped';
  try {
    const fingerprints = await refreshNoteFingerprints({ ...needs, meta, transcript, speakers });
    const blobs = [...fingerprints].map(([speaker, fingerprint]) => [speaker, toBlob(fingerprint)]);
    database.speakers.saveNoteSpeakerEmbeddings(noteId, Object.fromEntries(blobs));
    log?.('fingerprint-refresh-note', { noteId, speakers: speakers.length, refreshed: fingerprints.size });
    return 'refreshed';
  } catch (error) {
    log?.('fingerprint-refresh-failed', { noteId, error: messageOf(error) });
    return 'failed';
  }
}

/** Computes stored fingerprints anew, once a note. A run that is cut short goes on at the next start. */
export async function runFingerprintRefresh(
  needs: RefreshNeeds,
): Promise<{ refreshed: number; skipped: number }> {
  const stateFile = join(needs.userData, STATE_FILE);
  const state = parseJsonObject(await readFile(stateFile, 'utf8').catch(() => null));
  const done = new Set(state.version === FINGERPRINT_VERSION && Array.isArray(state.done) ? state.done : []);
  const counts = { refreshed: 0, skipped: 0 };
  for (const noteId of needs.database.speakers.getNoteIdsWithSpeakerEmbeddings()) {
    if (done.has(noteId)) continue;
    await needs.waitIdle?.();
    const outcome = await refreshNote(needs, noteId);
    if (outcome === 'failed') continue;
    counts[outcome]++;
    await replaceFile(
      stateFile,
      JSON.stringify({ version: FINGERPRINT_VERSION, done: [...done.add(noteId)] }),
    );
  }
  return counts;
}

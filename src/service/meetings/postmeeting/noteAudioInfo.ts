import { existsSync } from 'node:fs';
import { attempt } from '../../../shared/attempt.ts';
import type { MeetingAudioStatus } from '../../../shared/bridge/meetingRecords.ts';
import type { MeetingPipelineInfo } from '../../../shared/bridge/postMeetingRecords.ts';
import { type MeetingAudioMeta, skipReasonOf, TRACKS, tracksOf } from '../../../shared/meetings/audioMeta.ts';
import { normalizeStoredSpeakerCount } from '../../../shared/speakers/speakerCount.ts';
import type { Notes } from '../../storage/notes/notes.ts';
import { positiveIdOrNull } from '../../storage/values.ts';
import type { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import { evaluateArchiveCoverage } from '../archive/meetingAudioCoverage.ts';
import { playbackPath } from '../archive/meetingPlayback.ts';
import { hasHoles } from '../pass/keepNoteWords.ts';
import { readStage } from '../pass/stageCache.ts';
import type { PassEngines } from './passEngines.ts';
import type { ReprocessQueue } from './reprocessQueue.ts';
import type { WrapUps } from './wrapUps.ts';

export interface NoteAudioNeeds {
  archive: Pick<MeetingAudioArchive, 'read' | 'noteDir' | 'isArriving' | 'usage'>;
  wrapUps: Pick<WrapUps, 'holds'>;
  notes: Pick<Notes, 'getNote'>;
  queue: Pick<ReprocessQueue, 'holds' | 'transcriptBusyState'>;
  engines: Pick<PassEngines, 'canRunPass'>;
  isNoteRecording(noteId: number): boolean;
}

const metaOf = (noteId: number, { archive }: NoteAudioNeeds): MeetingAudioMeta | null =>
  positiveIdOrNull(noteId) === null ? null : archive.read(noteId);

export function getMeetingAudioStatus(noteId: number, needs: NoteAudioNeeds): MeetingAudioStatus {
  const meta = metaOf(noteId, needs);
  return {
    hasAudio: !!meta?.sessions.length,
    isArriving:
      needs.isNoteRecording(noteId) || needs.wrapUps.holds(noteId) || needs.archive.isArriving(noteId),
    reprocessedAt: meta?.reprocessedAt ?? null,
    reprocessSkipped: meta && skipReasonOf(meta),
    reprocessing: needs.queue.holds(noteId),
    lacksWords: meta !== null && hasHoles(meta) && !needs.engines.canRunPass(),
    busy: needs.queue.transcriptBusyState(noteId),
  };
}

export function getMeetingPipelineInfo(noteId: number, needs: NoteAudioNeeds): MeetingPipelineInfo {
  const meta = metaOf(noteId, needs);
  const sessions = meta?.sessions ?? [];
  const { ok, reason } = evaluateArchiveCoverage(meta);
  const { speakerIds: _speakerIds, ...lastRun } = meta?.pipeline ?? NO_RUN;
  const expected = attempt(() => meta && needs.notes.getNote(noteId)?.expected_speaker_count, null);
  return {
    hasAudio: sessions.length > 0,
    lastRun: meta?.pipeline ? lastRun : null,
    cached: cachedStages(sessions),
    expectedSpeakers: normalizeStoredSpeakerCount(expected),
    recording: needs.isNoteRecording(noteId),
    reprocessing: needs.queue.holds(noteId),
    trackKinds: TRACKS.filter((kind) => sessions.some(({ tracks }) => tracks[kind])),
    coverage: meta && { ok, reason },
    pendingRequest: meta?.pendingRequest ?? null,
  };
}

const NO_RUN = { engineId: null, diarizerId: null, numSpeakers: null, ranAt: null, speakerIds: {} };

/** A step counts as cached only when every track has it. */
function cachedStages(sessions: MeetingAudioMeta['sessions']): MeetingPipelineInfo['cached'] {
  const tracks = sessions.flatMap((session) =>
    tracksOf(session).map(([kind]) => ({ dir: session.dir, kind })),
  );
  const engines = tracks.map(({ dir, kind }) => readStage(dir, 'words', kind)?.engineId);
  return {
    words: (engines.every(Boolean) && engines[0]) || null,
    speakers: tracks.length > 0 && tracks.every(({ dir, kind }) => readStage(dir, 'speakers', kind)),
  };
}

/** What the file manager shows of a note's audio. */
export function audioToReveal(noteId: number, needs: NoteAudioNeeds): string | null {
  const first = metaOf(noteId, needs)?.sessions[0];
  if (!first) return null;
  const files = [playbackPath(first), ...tracksOf(first).map(([, { path }]) => path)];
  return files.find((path) => existsSync(path)) ?? needs.archive.noteDir(noteId);
}

import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { AudioCoverageProblem } from '../../../shared/bridge/postMeetingRecords.ts';
import type { MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';
import { FLUID_DIARIZER_ID, FLUID_ENGINE_ID } from '../../../shared/meetings/engineIds.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { normalizeStoredSpeakerCount } from '../../../shared/speakers/speakerCount.ts';
import { countBucket } from '../../../shared/telemetry/telemetryShared.ts';
import { evaluateArchiveCoverage } from '../archive/meetingAudioCoverage.ts';
import type { LogMeetingEvent } from '../capture/records.ts';
import { assertNotCancelled, TimeLimitError } from '../engines/runHelper.ts';
import {
  type AskedFor,
  hasHoles,
  hasLinesWithoutAudio,
  keepNoteWords,
  textAfterPass,
} from './keepNoteWords.ts';
import type { PassOptions, PassProgress } from './passOptions.ts';
import { type PassResult, reprocessMeeting } from './reprocessMeeting.ts';
import { type ReprocessPlan, resolvePlan } from './reprocessPlan.ts';
import { type SavingNeeds, saveRebuiltNote } from './saveRebuiltNote.ts';

/** Null: there was nothing to do, and nothing is recorded. */
export type JobResult =
  { call: number; afterCall: number; splitNoteId: number | null } | { skipped: string } | null;

export interface JobNeeds
  extends SavingNeeds,
    Pick<PassOptions, 'ffmpegPath' | 'transcribe' | 'diarize' | 'signal' | 'resumesFrom' | 'logger'> {
  /** Null while the voice model is missing. */
  embedSpeaker?: PassOptions['embed'];
  defaultEngineId: string;
  defaultDiarizerId: string;
  /** Why it cannot run now, or null. */
  engineUnavailable(engineId: string): string | null;
  diarizerUnavailable(diarizerId: string): string | null;
  transcriptionContext(note: NoteItem): string | null;
  isNoteRecording(noteId: number): boolean;
  onProgress(progress: PassProgress & { engineId: string }): void;
  onNoteUpdated(note: NoteItem): void;
  onNoteAdded(note: NoteItem): void;
  log: LogMeetingEvent;
  track(event: 'post_meeting_pass_completed', properties: Record<string, string>): void;
}

/** Rebuilds one note from its kept audio. Wherever that cannot safely replace the transcript, the note stays as it is. */
export async function reprocessMeetingNote(noteId: number, needs: JobNeeds): Promise<JobResult> {
  const meta = needs.archive.read(noteId);
  return meta && new Job(noteId, meta, needs).run();
}

/** A sound with gaps, or without the other one, still tells what nobody has written down, and when that was said. */
const LEAVES_SOUNDS_IN_PLACE: ReadonlySet<AudioCoverageProblem> = new Set([
  'missing-system-track',
  'missing-mic-track',
  'system-coverage',
  'mic-coverage',
  'system-hole',
  'mic-hole',
]);

class Job {
  readonly #noteId: number;
  readonly #meta: MeetingAudioMeta;
  readonly #needs: JobNeeds;
  readonly #plan: ReprocessPlan;

  constructor(noteId: number, meta: MeetingAudioMeta, needs: JobNeeds) {
    this.#noteId = noteId;
    this.#meta = meta;
    this.#needs = needs;
    const { defaultEngineId: engineId, defaultDiarizerId: diarizerId } = needs;
    this.#plan = resolvePlan(meta, { engineId, diarizerId });
  }

  async run(): Promise<JobResult> {
    const before = this.#writableNote();
    if (!before || 'skipped' in before) return before;
    this.#fallBackToBuiltIn();
    const { reason, sessionId, sessions } = evaluateArchiveCoverage(this.#meta);
    if (reason && !(LEAVES_SOUNDS_IN_PLACE.has(reason) && hasHoles(this.#meta)))
      return this.#refuse(reason, { sessionId, sessions });
    if (this.#takesLinesAway(before)) return this.#refuse('lines-without-audio');
    const result = await this.#pass(before);
    if (result === 'too-slow') return this.#refuse(result);
    if (!result?.segments.length) return this.#refuse('no-words');
    return this.#joinAndSave(result);
  }

  /** A pass takes minutes, and what happened to the note meanwhile counts, also while hours of talk are joined. */
  async #joinAndSave(result: PassResult): Promise<JobResult> {
    let note = this.#writableNote();
    while (note && !('skipped' in note)) {
      if (this.#takesLinesAway(note)) return this.#refuse('lines-without-audio');
      const { transcript } = note;
      const kept = await keepNoteWords(note, this.#meta, result, this.#asked);
      assertNotCancelled(this.#needs.signal);
      note = this.#writableNote();
      if (note && !('skipped' in note) && note.transcript === transcript) return this.#save(note, kept);
    }
    return note;
  }

  /** The meeting may go on on another device meanwhile. Only whoever asks for a pass gives such lines up. */
  #takesLinesAway(note: NoteItem): boolean {
    return !this.#plan.requestId && hasLinesWithoutAudio(note, this.#meta);
  }

  get #asked(): AskedFor {
    return this.#plan.requestId === null ? null : this.#plan.redo;
  }

  #writableNote(): NoteItem | { skipped: string } | null {
    const note = this.#needs.database.notes.getNote(this.#noteId);
    if (!note || note.deleted_at !== null) return null;
    return this.#isAnotherDue ? this.#defer() : note;
  }

  /** At the stop of a recording, and once one has arrived that this pass knows nothing of. */
  get #isAnotherDue(): boolean {
    const { archive, isNoteRecording } = this.#needs;
    const held = archive.read(this.#noteId)?.sessions ?? [];
    return isNoteRecording(this.#noteId) || held.length > this.#meta.sessions.length;
  }

  /** The other pass also serves a waiting request. */
  #defer(): { skipped: string } {
    this.#needs.log('reprocess-deferred', { noteId: this.#noteId, reason: 'recording' });
    return { skipped: 'recording' };
  }

  /** What the user named is never swapped: a failure tells them more than a quiet substitute. */
  #fallBackToBuiltIn(): void {
    const { engineUnavailable, diarizerUnavailable, log } = this.#needs;
    const plan = this.#plan;
    const choices = [
      ['engine', 'engineId', plan.redo.words, engineUnavailable, FLUID_ENGINE_ID],
      ['diarizer', 'diarizerId', plan.redo.speakers, diarizerUnavailable, FLUID_DIARIZER_ID],
    ] as const;
    for (const [name, field, isRedone, unavailable, fallback] of choices) {
      if (!isRedone || this.#meta.pendingRequest?.[field] || plan[field] === fallback) continue;
      const reason = unavailable(plan[field]);
      if (!reason) continue;
      log(`reprocess-${name}-fallback`, { noteId: this.#noteId, [field]: plan[field], reason, fallback });
      plan[field] = fallback;
    }
  }

  async #pass(note: NoteItem): Promise<PassResult | 'too-slow' | null> {
    const needs = this.#needs;
    // Only a count that the user set: a calendar's would merge real people whenever it is wrong.
    const expected = normalizeStoredSpeakerCount(note.expected_speaker_count);
    const requestedAt = this.#meta.pendingRequest?.requestedAt ?? '';
    try {
      return await reprocessMeeting(this.#meta, {
        ...needs,
        ...this.#plan,
        embed: needs.embedSpeaker,
        // A later request may want other words than those that were finished.
        resumesFrom: needs.resumesFrom && needs.resumesFrom >= requestedAt ? needs.resumesFrom : null,
        remoteSpeakers: expected && Math.max(1, expected - 1),
        context: needs.transcriptionContext(note),
        onProgress: (progress) => needs.onProgress({ ...progress, engineId: this.#plan.engineId }),
      });
    } catch (failure) {
      if (failure instanceof TimeLimitError) return 'too-slow';
      if (!needs.signal?.aborted) this.#report('failed');
      throw failure;
    }
  }

  async #save(note: NoteItem, kept: PassResult): Promise<JobResult> {
    const needs = this.#needs;
    const { requestId, diarizerId, numSpeakers, redo } = this.#plan;
    const { engineId, model } = kept.run;
    needs.onProgress({ stage: 'saving', track: null, engineId: this.#plan.engineId });
    const saved = saveRebuiltNote(note, this.#meta, kept, needs);
    const { call, afterCall, speakerIds, splitOff } = saved;
    const splitNoteId = splitOff?.id ?? null;
    // Before the audio is copied: a quit meanwhile would else split the note once more at the next start.
    const pipeline = {
      engineId,
      model,
      diarizerId,
      numSpeakers,
      ranAt: new Date().toISOString(),
      speakerIds,
    };
    const texts = this.#meta.sessions.map(
      (session) => [session.id, textAfterPass(session, model, this.#asked)] as const,
    );
    needs.archive.markReprocessed(note.id, { pipeline, splitNoteId, requestId, texts: new Map(texts) });
    if (saved.updated) needs.onNoteUpdated(saved.updated);
    if (splitOff) {
      needs.onNoteAdded(splitOff);
      await this.#copyAudio(splitOff.id, kept.callEndedAt ?? 0);
    }
    needs.log('reprocess-done', {
      noteId: note.id,
      sessions: this.#meta.sessions.length,
      callSegments: call.length,
      afterCallSegments: afterCall.length,
      split: splitOff !== null,
      earlierSplit: saved.earlierSplit,
      engineId: model,
      redo,
      numSpeakers,
    });
    this.#report('success', new Set(call.flatMap(({ speaker }) => speaker ?? [])).size);
    return { call: call.length, afterCall: afterCall.length, splitNoteId };
  }

  /** The new note has its transcript either way, and the meeting keeps all of the audio. */
  async #copyAudio(splitNoteId: number, fromSeconds: number): Promise<void> {
    const { archive, logger } = this.#needs;
    await archive.copyTail(this.#noteId, splitNoteId, fromSeconds).catch((error) => {
      logger.warn(
        'Audio after the call was not copied',
        { splitNoteId, error: messageOf(error) },
        'meeting-audio',
      );
    });
  }

  /** Recorded, so that the note is not tried again at every start. */
  #refuse(reason: string, details = {}): JobResult {
    if (this.#isAnotherDue) return this.#defer();
    this.#needs.archive.markReprocessSkipped(this.#noteId, reason, details, this.#plan.requestId);
    this.#needs.log('reprocess-skipped', { noteId: this.#noteId, reason, ...details });
    this.#report('skipped');
    return { skipped: reason };
  }

  #report(outcome: 'success' | 'skipped' | 'failed', speakers = 0): void {
    const familyOf = (id: string) => id.split(':')[0] ?? '';
    this.#needs.track('post_meeting_pass_completed', {
      engine: familyOf(this.#plan.engineId),
      diarizer: familyOf(this.#plan.diarizerId),
      speakers_bucket: countBucket(speakers) ?? '0',
      outcome,
    });
  }
}

import { existsSync } from 'node:fs';
import type { NoteType } from '../../../shared/bridge/noteRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { MeetingAudioMeta } from '../../../shared/meetings/audioMeta.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { durationBucket } from '../../../shared/telemetry/telemetryShared.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { Speakers } from '../../speakers/createSpeakers.ts';
import type { StoppedRecording as Recording } from '../../speakers/meeting/diarizeRecording.ts';
import { afterAnswer } from '../../storage/afterAnswer.ts';
import type { NoteEffects } from '../../storage/notes/noteEffects.ts';
import type { Notes } from '../../storage/notes/notes.ts';
import { positiveIdOrNull } from '../../storage/values.ts';
import { resolveRecordedNoteType, transcriptHasSystemAudio } from '../alignment/recordedNoteType.ts';
import type { MeetingAudioArchive } from '../archive/meetingAudioArchive.ts';
import { removeQuietly } from '../archive/sessionFiles.ts';
import {
  type CapturedTracks,
  type CaptureStats,
  type LogMeetingEvent,
  pcmPathsOf,
} from '../capture/records.ts';
import type { FoundVoices } from './foundVoices.ts';
import type { WrapUps } from './wrapUps.ts';

/** What a stop hands over. It is this recording's alone, so the next one may start at once. */
export interface StoppedRecording extends Omit<Recording, 'pcmPath'> {
  diarizationSessionId: string;
  noteId: number | null;
  /** Null when no audio reached the track that would be diarized. */
  pcmPath: string | null;
  window: ShellWindow | null;
  archiveTracks: CapturedTracks;
}

export interface AtStopNeeds {
  archive: Pick<MeetingAudioArchive, 'archive' | 'recover'>;
  notes: Pick<Notes, 'getNote' | 'updateNote'>;
  effects: Pick<NoteEffects, 'noteUpdated'>;
  speakers: Pick<Speakers, 'canDiarizeRecording' | 'diarizeRecording'>;
  wrapUps: WrapUps;
  /** Null where nobody tells them apart. */
  saveVoices(noteId: number, found: FoundVoices | null): void;
  onArchived(noteId: number): void;
  push: Push;
  trackTelemetry(event: 'meeting_recording_stopped', properties: Record<string, string | boolean>): void;
  log: LogMeetingEvent;
  logger: Logger;
}

/** All that follows a recording's stop and need not be done before the stop answers. */
export class AtStop {
  readonly #needs: AtStopNeeds;

  constructor(needs: AtStopNeeds) {
    this.#needs = needs;
  }

  trackMeetingRecordingStopped({ system, mic }: CaptureStats, systemAudioHeard: boolean): void {
    const bucket = durationBucket(Math.max(system.seconds, mic.seconds) * 1000);
    if (!bucket) return;
    this.#needs.trackTelemetry('meeting_recording_stopped', {
      duration_bucket: bucket,
      system_audio: systemAudioHeard,
    });
  }

  classifyRecordedNote(noteId: number | null, systemAudioHeard: boolean): NoteType | null {
    const { notes, effects, logger } = this.#needs;
    try {
      const note = noteId && positiveIdOrNull(noteId) ? notes.getNote(noteId) : null;
      if (!note || note.deleted_at !== null) return null;
      const type = resolveRecordedNoteType({
        currentType: note.note_type,
        systemAudioHeard,
        transcript: note.transcript,
      });
      const retyped = type !== note.note_type && notes.updateNote(note.id, { note_type: type }).note;
      if (retyped) effects.noteUpdated(retyped);
      return type;
    } catch (error) {
      logger.warn('Recorded note type update failed', { noteId, error: messageOf(error) }, 'meeting-audio');
      return null;
    }
  }

  /** The archive comes second: it takes away the raw file that the diarizer reads. Never fails. */
  startOrSkipDiarization(stopped: StoppedRecording): Promise<void> {
    const { noteId, archiveTracks } = stopped;
    return this.#needs.wrapUps.track(
      this.#tellSpeakers(stopped).then(() => this.#archiveMeetingAudio(noteId, archiveTracks)),
      noteId,
    );
  }

  /** Never fails. */
  finishMeetingAudio(noteId: number | null, tracks: CapturedTracks): Promise<void> {
    return this.#needs.wrapUps.track(this.#archiveMeetingAudio(noteId, tracks), noteId);
  }

  /** For what a quit or a crash left behind. Answers whether its raw files are gone; else it is worth another try. */
  async recoverRecording(noteId: number | null, tracks: CapturedTracks): Promise<boolean> {
    const { archive, notes, wrapUps } = this.#needs;
    const note = noteId === null ? null : notes.getNote(noteId);
    const owner = note && noteId;
    // Its stop would have told, and not every call gets a pass
    if (note && transcriptHasSystemAudio(note.transcript)) this.classifyRecordedNote(noteId, true);
    this.#saveVoices(owner, null);
    await wrapUps.track(
      this.#archiveMeetingAudio(owner, tracks, (id) => archive.recover(id, tracks)),
      owner,
    );
    return !pcmPathsOf(tracks).some((path) => existsSync(path));
  }

  /** The window waits for it, whatever the diarizer does. */
  async #tellSpeakers(stopped: StoppedRecording): Promise<void> {
    const { push } = this.#needs;
    const { diarizationSessionId: sessionId, noteId, window } = stopped;
    this.#saveVoices(noteId, await this.#findVoices(stopped));
    afterAnswer(() => push.to(window, 'onMeetingDiarizationComplete', { sessionId }));
  }

  async #findVoices({ pcmPath, ...stopped }: StoppedRecording): Promise<FoundVoices | null> {
    const { speakers, logger } = this.#needs;
    if (!pcmPath || !speakers.canDiarizeRecording(stopped.speakerConfig)) return null;
    return speakers.diarizeRecording({ ...stopped, pcmPath }).catch((error) => {
      logger.warn('Background diarization failed', { error: messageOf(error) }, 'speaker');
      return null;
    });
  }

  #saveVoices(noteId: number | null, found: FoundVoices | null): void {
    const { saveVoices, logger } = this.#needs;
    try {
      if (noteId !== null) saveVoices(noteId, found);
    } catch (error) {
      logger.error(
        'The voices of a recording were not saved',
        { noteId, error: messageOf(error) },
        'speaker',
      );
    }
  }

  async #archiveMeetingAudio(
    noteId: number | null,
    tracks: CapturedTracks,
    store = (id: number): Promise<MeetingAudioMeta | null> => this.#needs.archive.archive(id, tracks),
  ): Promise<void> {
    const { onArchived, log, logger } = this.#needs;
    if (noteId === null || positiveIdOrNull(noteId) === null) {
      await Promise.all(pcmPathsOf(tracks).map(removeQuietly));
      return;
    }
    try {
      if (await store(noteId)) onArchived(noteId);
      else log('archive-empty', { noteId });
    } catch (failure) {
      const about = { noteId, error: messageOf(failure) };
      log('archive-failed', about);
      logger.error('Meeting audio archive failed; raw capture left in place', {
        ...about,
        paths: pcmPathsOf(tracks),
      });
    }
  }
}

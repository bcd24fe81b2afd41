import { attempt } from '../../../shared/attempt.ts';
import { archiveAudioSeconds } from '../../../shared/meetings/audioMeta.ts';
import { getFFmpegPath } from '../../speech/audio/ffmpegUtils.ts';
import { createMediaProtocolHandler } from '../archive/mediaProtocolHandler.ts';
import { MeetingPlayback } from '../archive/meetingPlayback.ts';
import { gatherEngineDeps } from '../engines/gatherEngineDeps.ts';
import { QwenDownloads } from '../engines/qwenDownloads.ts';
import type { LocalFileOptions } from '../engines/transcribeLocalFile.ts';
import { lacksWords, wasPassUndone } from '../pass/keepNoteWords.ts';
import type { JobResult } from '../pass/reprocessMeetingNote.ts';
import { transcriptionContextFor } from '../pass/transcriptionContext.ts';
import { scheduleAfterStart } from './afterStart.ts';
import { AtStop } from './atStop.ts';
import { saveFoundVoices } from './foundVoices.ts';
import { noteFollowUps } from './noteFollowUps.ts';
import { PassEngines } from './passEngines.ts';
import { registerPostMeetingChannels } from './postMeetingChannels.ts';
import type { PostMeetingNeeds } from './postMeetingNeeds.ts';
import { type PassRun, ReprocessQueue } from './reprocessQueue.ts';
import { ReprocessRequests } from './reprocessRequests.ts';
import { WrapUps } from './wrapUps.ts';

/** All that happens to a meeting after its stop: its speakers, its kept audio, its playback and the pass over it. */
export function createPostMeeting(needs: PostMeetingNeeds) {
  const { hub, database, archive, speech, speakers } = needs;
  const common = { ...needs, push: hub.push, notes: database.notes };
  const engines = new PassEngines(() =>
    gatherEngineDeps({
      logger: needs.logger,
      pidFiles: needs.pidFiles,
      whisper: speech.whisper.models,
      parakeet: speech.parakeet.models,
      diarization: speakers.diarization,
      dictation: { whisper: speech.whisper.serverManager, sherpa: speech.parakeet.serverManager.wsServer },
    }),
  );
  const wrapUps = new WrapUps();
  const playback = new MeetingPlayback({ ...needs, getFFmpegPath });
  const queue = new ReprocessQueue({
    ...common,
    wrapUps,
    canRunPass: () => engines.canRunPass(),
    lacksWords: (noteId) => isMissingWords(noteId, needs),
    runPass: (noteId, run) => runPass(noteId, run, engines, needs),
    onDone: (...noteIds) => playback.prepare(...noteIds),
    titleOf: (noteId) => database.notes.getNote(noteId)?.title ?? null,
  });
  const requests = new ReprocessRequests({ ...needs, engines, queue });
  const atStop = new AtStop({
    ...common,
    effects: needs.notes.effects,
    wrapUps,
    saveVoices: (noteId, found) => saveFoundVoices(noteId, found, needs),
    onArchived(id) {
      queue.queueMeetingReprocess(id);
      needs.notes.effects.soundKept(id);
      // The pass may lack its models: the meeting gets its labels without it
      needs.namesChanged(id);
      attempt(() => saveSoundLength(id, needs), undefined);
    },
  });
  const qwen = new QwenDownloads({
    ...common,
    engineDeps: engines.deps,
    downloads: speech.downloads,
    signal: queue.ending,
  });
  registerPostMeetingChannels(hub, { ...common, wrapUps, queue, requests, engines, playback, qwen });
  const callOff = scheduleAfterStart({ ...needs, queue, engines });

  return {
    atStop,
    wrapUps,
    queue,
    requests,
    engines,
    playback,
    /** Another device has changed it. What was corrected there stays in what the pass writes. */
    notePulled(noteId: number): void {
      const meta = archive.read(noteId);
      const note = meta && database.notes.getNote(noteId);
      const isBusy = needs.isNoteRecording(noteId) || wrapUps.holds(noteId) || queue.holds(noteId);
      if (note && !isBusy && wasPassUndone(note, meta)) queue.queueMeetingReprocess(noteId);
    },
    /** Answers the players of the windows. */
    serveMedia: createMediaProtocolHandler({ archive, playback }),
    requestNoteAutoTitle: noteFollowUps(needs).requestNoteAutoTitle,
    async transcribeLocalFile(path: string, options: LocalFileOptions) {
      const { transcribeLocalFile } = await import('../engines/transcribeLocalFile.ts');
      return transcribeLocalFile(path, options, { ...speech, engineDeps: engines.deps });
    },
    stop() {
      callOff();
      return queue.stop();
    },
  };
}

/** Its words alone don't tell how long a recording is. */
function saveSoundLength(noteId: number, { database, archive, notes }: PostMeetingNeeds): void {
  const change = { audio_duration_seconds: archiveAudioSeconds(archive.read(noteId)) };
  const { note } = database.operation('The length of a recording was not saved', () =>
    database.notes.updateNote(noteId, change, { touch: false }),
  );
  if (note) notes.effects.noteUpdated(note);
}

function isMissingWords(noteId: number, { database, archive }: PostMeetingNeeds): boolean {
  const [note, meta] = [database.notes.getNote(noteId), archive.read(noteId)];
  return note !== null && meta !== null && lacksWords(note, meta);
}

async function runPass(
  noteId: number,
  run: PassRun,
  engines: PassEngines,
  needs: PostMeetingNeeds,
): Promise<JobResult> {
  if (!engines.canRunPass()) return null;
  const { speakers, translate } = needs;
  const { reprocessMeetingNote } = await import('../pass/reprocessMeetingNote.ts');
  return reprocessMeetingNote(noteId, {
    ...needs,
    ...run,
    ...noteFollowUps(needs),
    ...(await engines.runs()),
    ...engines.postMeetingDefaults(),
    ffmpegPath: getFFmpegPath(),
    embedSpeaker: speakers.embedder(),
    transcriptionContext: (note) => transcriptionContextFor(needs.database, note),
    afterCallTitle: ({ title }) => translate('notes.meeting.afterCallTitle', { title }),
    track: needs.trackTelemetry,
  });
}

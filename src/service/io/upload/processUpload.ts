import { tmpdir } from 'node:os';
import type { ProcessUploadOptions, UploadProgress } from '../../../shared/bridge/audioFiles.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { codedError } from '../../../shared/codedError.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { withPrivateFolder } from '../../core/processes/safeTempDir.ts';
import { buildNoteSegments } from '../../meetings/alignment/buildNoteSegments.ts';
import { MeetingAudioArchive } from '../../meetings/archive/meetingAudioArchive.ts';
import type { WordOptions } from '../../meetings/engines/engineDeps.ts';
import type { PassOptions } from '../../meetings/pass/passOptions.ts';
import { reprocessMeeting } from '../../meetings/pass/reprocessMeeting.ts';
import { engineTrouble } from '../../speech/transcriptionFailure.ts';
import { type ArchivedUpload, archiveUploadAudio } from './archiveUploadAudio.ts';
import { type CommitNeeds, commitUpload } from './commitUpload.ts';
import { type FileAnswer, hasTimes, trackTranscriptionOf } from './trackTranscription.ts';
import { uploadEngineId } from './uploadOptions.ts';

export interface UploadEngines
  extends Pick<PassOptions, 'ffmpegPath' | 'diarizerId' | 'transcribe' | 'diarize' | 'embed'> {
  /** A local engine that times no words. */
  transcribeUntimed(wav: string, options: WordOptions): Promise<FileAnswer>;
  /** The provider gets the file as the user chose it. */
  transcribeByok(): Promise<FileAnswer>;
}

interface UploadJobNeeds extends UploadEngines, CommitNeeds, Pick<PassOptions, 'logger'> {
  signal: AbortSignal;
  onProgress(progress: UploadProgress): void;
}

interface SavedUpload {
  note: NoteItem;
  text: string;
  durationSeconds: number;
  diarizationWarning?: true;
}

type Stage = UploadProgress['stage'];

const PERCENT = { decoding: 5, transcribing: 20, diarizing: 60, aligning: 80, saving: 95 } satisfies Record<
  Stage,
  number
>;
const STAGED_NOTE = 1;

/** The pass of a recorded meeting, with the file as its call. Also answers whether nothing could tell voices apart. */
async function hear(
  { meta, durationSeconds }: ArchivedUpload,
  { requestId, transcription, diarization }: ProcessUploadOptions,
  needs: UploadJobNeeds,
  report: (stage: Stage) => void,
) {
  const engineId = uploadEngineId(transcription);
  const { useLocalWhisper: isLocal, language } = transcription;
  const afterWords = diarization.enabled ? PERCENT.diarizing : PERCENT.aligning;
  const onHeard = (part: number) => {
    const percent = Math.round(PERCENT.transcribing + part * (afterWords - PERCENT.transcribing));
    needs.onProgress({ requestId, stage: 'transcribing', percent });
  };
  let lacksSpeakers = false;
  const result = await reprocessMeeting(meta, {
    ...needs,
    engineId,
    language,
    numSpeakers: diarization.numSpeakers,
    skipSpeakers: !diarization.enabled,
    embed: diarization.enabled ? needs.embed : null,
    onProgress: ({ stage }) => report(stage),
    async transcribe(_engineId, wav, given) {
      const options = { ...given, onHeard };
      if (isLocal && !engineId.startsWith('cohere:')) {
        return needs.transcribe(engineId, wav, options).catch((failure) => {
          needs.logger.warn('An upload could not be heard', { error: messageOf(failure) }, 'upload');
          throw engineTrouble(failure);
        });
      }
      const answer = await (isLocal ? needs.transcribeUntimed(wav, options) : needs.transcribeByok());
      needs.signal.throwIfAborted();
      lacksSpeakers = !hasTimes(answer);
      return trackTranscriptionOf(answer, { durationSeconds, wantsSpeakers: diarization.enabled });
    },
    async diarize(...request) {
      // It stays so when the diarizer fails, which the pass goes on after.
      lacksSpeakers = true;
      const turns = await needs.diarize(...request);
      lacksSpeakers = turns.segments.length === 0;
      return turns;
    },
  });
  needs.signal.throwIfAborted();
  if (!result?.segments.some(({ text }) => text.trim()))
    throw codedError('No speech in uploaded audio', { messageKey: 'notes.upload.noSpeechDetected' });
  // One mix is never split into a call and what was said after it.
  const segments = result.segments.map((segment) => ({ ...segment, afterCall: false }));
  return {
    ...buildNoteSegments({ ...result, segments }),
    embeddings: result.embeddings,
    engineId,
    lacksSpeakers,
  };
}

/** Turns one audio or video file into a note. A job that fails or is cancelled leaves no note and no file. */
export function processUpload(options: ProcessUploadOptions, needs: UploadJobNeeds): Promise<SavedUpload> {
  const { signal, ffmpegPath, diarizerId } = needs;
  const checkpoint = () => signal.throwIfAborted();
  const report = (stage: Stage) => {
    checkpoint();
    needs.onProgress({ requestId: options.requestId, stage, percent: PERCENT[stage] });
  };
  const work = async (root: string): Promise<SavedUpload> => {
    report('decoding');
    const archive = new MeetingAudioArchive({ root, getFFmpegPath: () => ffmpegPath });
    const staging = { archive, ffmpegPath, signal, beforeArchive: checkpoint };
    const staged = await archiveUploadAudio(STAGED_NOTE, options.filePath, {}, staging);
    const heard = await hear(staged, options, needs, report);
    report('saving');
    return {
      note: commitUpload(options, { ...staged, ...heard, diarizerId }, needs),
      text: heard.call.map(({ text }) => text).join(' '),
      durationSeconds: staged.durationSeconds,
      ...(options.diarization.enabled && heard.lacksSpeakers && { diarizationWarning: true as const }),
    };
  };
  return withPrivateFolder('process-upload', work, tmpdir());
}

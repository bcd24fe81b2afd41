import { isAbortError } from '../../shared/async/abortError.ts';
import { codedError, detailsOf, type ErrorDetails, type Failure } from '../../shared/codedError.ts';
import type { LocalModelDownloadStatus } from '../../shared/speech/localModelDownloadStatus.ts';
import { NOTHING_HEARD } from '../../shared/speech/nothingHeard.ts';
import { PARAKEET_UNSUPPORTED_OS_CODE } from '../../shared/speech/parakeetCapability.ts';
import { isDiskFull } from '../core/files/isDiskFull.ts';
import type { LocalTranscriptionResult } from './localTranscriptionResult.ts';

// What a local transcription can fail on. Thrown where it shows, with the text that says it.

export const FFMPEG_MISSING: ErrorDetails = {
  code: 'ffmpeg_not_found',
  messageKey: 'hooks.audioRecording.reasons.ffmpegMissing',
};
export const CONVERSION_FAILED: ErrorDetails = {
  code: 'ffmpeg_error',
  messageKey: 'hooks.audioRecording.reasons.conversionFailed',
};
export const NO_AUDIO_DATA: ErrorDetails = {
  code: 'no_audio_data',
  messageKey: 'hooks.audioRecording.reasons.noAudio',
};
/** Between us and an engine much can go wrong whose details help nobody: its server died, hangs or did not start. */
export const ENGINE_TROUBLE: ErrorDetails = { messageKey: 'models.errors.stopped' };
const DISK_FULL: ErrorDetails = { messageKey: 'hooks.modelDownload.errors.diskFull' };

export const noEngine = (): Error =>
  codedError('No transcription engine available', { messageKey: 'hooks.audioRecording.reasons.noEngine' });

type Engine = 'Whisper' | 'Parakeet';

export const programMissing = (name: Engine): ErrorDetails => ({
  code: name === 'Whisper' ? 'whisper_not_found' : 'parakeet_not_found',
  messageKey: 'hooks.audioRecording.reasons.binaryMissing',
  messageParams: { name },
});
export const modelMissing = (name: Engine, model: string): ErrorDetails => ({
  code: 'model_not_found',
  messageKey: 'hooks.audioRecording.reasons.modelMissing',
  messageParams: { name, model },
});

/** What an answer says of them. Without a sentence the failure's own stands. */
const ANSWERS: Readonly<Record<string, Partial<Failure> | undefined>> = {
  ffmpeg_not_found: { message: 'FFmpeg is missing. Please reinstall the app or install FFmpeg manually.' },
  ffmpeg_error: { message: 'Audio conversion failed. The recording may be corrupted.' },
  whisper_not_found: { message: 'Whisper binary is missing. Please reinstall the app.' },
  parakeet_not_found: { message: 'Parakeet binary is missing. Please reinstall the app.' },
  no_audio_data: NOTHING_HEARD,
  model_not_found: {},
  [PARAKEET_UNSUPPORTED_OS_CODE]: {},
};

/** Whoever waits for his first model would else get another one from the settings. */
const MODEL_COMING: Partial<Failure> = {
  message: 'The speech model is still downloading.',
  messageKey: 'hooks.audioRecording.reasons.modelComing',
};

/** Answers a failure that the user can mend, and passes any other on. */
export function transcriptionFailure(
  failure: Error,
  downloads: Pick<LocalModelDownloadStatus, 'getActiveDownloads'>,
): LocalTranscriptionResult {
  const { code: error = '', ...text } = detailsOf(failure);
  const answer = ANSWERS[error];
  if (!answer) throw failure;
  const isComing =
    error === 'model_not_found' &&
    downloads.getActiveDownloads().some(({ modelType }) => modelType !== 'llm');
  return {
    success: false,
    error,
    message: failure.message,
    ...text,
    ...answer,
    ...(isComing && MODEL_COMING),
  };
}

/** For whatever an engine throws. The code of a broken connection to it would speak of the network. */
export const engineTrouble = (failure: unknown): unknown =>
  isAbortError(failure) || detailsOf(failure).messageKey
    ? failure
    : Object.assign(
        Object(failure),
        isDiskFull(failure) ? DISK_FULL : { ...ENGINE_TROUBLE, code: undefined },
      );

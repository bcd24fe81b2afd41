import { PARAKEET_UNSUPPORTED_OS_CODE } from '../../shared/speech/parakeetCapability.ts';
import type { LocalTranscriptionResult } from './whisper/whisperResult.ts';

interface KnownFailure {
  pattern: RegExp;
  error: string;
  /** Shown in place of the failure's own. */
  message?: string;
}

/** Failures that the windows have words for, by engine. The first match counts. */
const KNOWN_FAILURES: Record<'whisper' | 'parakeet', readonly KnownFailure[]> = {
  whisper: [
    {
      pattern: /FFmpeg not found/,
      error: 'ffmpeg_not_found',
      message: 'FFmpeg is missing. Please reinstall the app or install FFmpeg manually.',
    },
    {
      pattern: /FFmpeg process error|FFmpeg exited with code|FFmpeg conversion produced/,
      error: 'ffmpeg_error',
      message: 'Audio conversion failed. The recording may be corrupted.',
    },
    {
      pattern: /whisper-server binary not found/,
      error: 'whisper_not_found',
      message: 'Whisper binary is missing. Please reinstall the app.',
    },
    { pattern: /Audio buffer is empty/, error: 'no_audio_data', message: 'No audio detected' },
    { pattern: /model.*not downloaded/s, error: 'model_not_found' },
  ],
  parakeet: [
    {
      pattern: /sherpa-onnx.*not found/s,
      error: 'parakeet_not_found',
      message: 'Parakeet binary is missing. Please reinstall the app.',
    },
    { pattern: /model.*not downloaded/s, error: 'model_not_found' },
    { pattern: /requires macOS/, error: PARAKEET_UNSUPPORTED_OS_CODE },
  ],
};

/** Answers a failure that a window can explain, and passes any other on. */
export function transcriptionFailure(
  engine: keyof typeof KNOWN_FAILURES,
  failure: Error,
): LocalTranscriptionResult {
  const known = KNOWN_FAILURES[engine].find(({ pattern }) => pattern.test(failure.message));
  if (!known) throw failure;
  return { success: false, error: known.error, message: known.message ?? failure.message };
}

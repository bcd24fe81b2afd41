import type { LocalTranscriptionResult } from './whisperResult.ts';

/** Failures that the windows have words for, the first match counts. Without a message, the failure's own is shown. */
const KNOWN_FAILURES: ReadonlyArray<{ pattern: RegExp; error: string; message?: string }> = [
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
];

/** Answers a failure that a window can explain, and passes any other on. */
export function transcriptionFailure(failure: Error): LocalTranscriptionResult {
  const known = KNOWN_FAILURES.find(({ pattern }) => pattern.test(failure.message));
  if (!known) throw failure;
  return { success: false, error: known.error, message: known.message ?? failure.message };
}

import type { LocalTranscriptionResult } from '../whisper/whisperResult.ts';
import type { DecodedAudio } from './parakeetWsServer.ts';

/** Reads the engine's answer. One that was cut off before its first word is a broken decode and never silence. */
export function parseParakeetResult(output: DecodedAudio): LocalTranscriptionResult {
  const text = output.text.trim();
  if (text) return { success: true, text, ...(output.truncated && { warning: 'truncated' as const }) };
  return output.truncated
    ? {
        success: false,
        error: 'invalid_response',
        message: 'Transcription engine returned an unexpected response',
      }
    : { success: false, code: 'NO_SPEECH_DETECTED', message: 'No audio detected' };
}

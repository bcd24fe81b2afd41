import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import type { LocalTranscriptionResult } from '../localTranscriptionResult.ts';
import { ENGINE_TROUBLE } from '../transcriptionFailure.ts';
import type { DecodedAudio } from './parakeetWsServer.ts';

/** Reads the engine's answer. One that was cut off before its first word is a broken decode and never silence. */
export function parseParakeetResult(output: DecodedAudio): LocalTranscriptionResult {
  const text = output.text.trim();
  if (text) return { success: true, text, ...(output.truncated && { warning: 'truncated' as const }) };
  return output.truncated
    ? {
        success: false,
        error: 'invalid_response',
        ...ENGINE_TROUBLE,
        message: 'Transcription engine returned an unexpected response',
      }
    : { success: false, ...NOTHING_HEARD };
}

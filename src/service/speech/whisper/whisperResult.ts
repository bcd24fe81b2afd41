/** How every local transcription answers. Silence is not a failure of the engine. */
export type LocalTranscriptionResult =
  | { success: true; text: string; warning?: 'truncated' }
  | { success: false; message: string; error?: string; code?: string };

const heard = (text: string): LocalTranscriptionResult =>
  text === '' || isBlankAudioMarker(text)
    ? { success: false, message: 'No audio detected' }
    : { success: true, text };

/** The engine puts line feeds between segments. */
const normalizeWhitespace = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** What the engine writes for silence. With other words around it, it is ordinary text. */
const isBlankAudioMarker = (text: string): boolean =>
  ['[blank_audio]', '[ blank_audio ]'].includes(text.trim().toLowerCase());

/** Reads the engine's answer. One of unknown shape is a broken engine and never silence. */
export function parseWhisperResult(output: unknown): LocalTranscriptionResult {
  if (output === null || !['string', 'object'].includes(typeof output)) {
    throw new Error(`Unexpected Whisper output type: ${output === null ? 'null' : typeof output}`);
  }
  const answer = typeof output === 'string' ? parseText(output) : output;
  const { transcription, text, error }: Record<string, unknown> = Object(answer);
  if (Array.isArray(transcription)) {
    return heard(normalizeWhitespace(transcription.map((segment) => segment?.text ?? '').join('')));
  }
  if (text !== undefined) return heard(typeof text === 'string' ? normalizeWhitespace(text) : '');
  const reason = typeof error === 'string' ? error.trim() : '';
  return {
    success: false,
    error: 'invalid_response',
    message: reason
      ? `Transcription engine error: ${reason}`
      : 'Transcription engine returned an unexpected response',
  };
}

/** Plain text in place of JSON is taken for what was heard. */
function parseText(output: string): unknown {
  try {
    return JSON.parse(output);
  } catch (failure) {
    const text = normalizeWhitespace(output);
    if (text !== '' && !isBlankAudioMarker(text)) return { text };
    throw new Error(`Failed to parse Whisper output: ${(failure as Error).message}`);
  }
}

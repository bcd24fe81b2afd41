/**
 * How every engine answers when there was nothing to hear. `window/recording/rules/speechGate.ts` tells that by the
 * sound, `service/speech/whisper/whisperResult.ts` by the text.
 */
export const NOTHING_HEARD = { code: 'NO_SPEECH_DETECTED', message: 'No audio detected' } as const;

/** How every engine answers when there was nothing to hear. */
export const NOTHING_HEARD = { code: 'NO_SPEECH_DETECTED', message: 'No audio detected' } as const;

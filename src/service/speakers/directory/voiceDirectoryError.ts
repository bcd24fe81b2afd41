import type { VoiceDirectoryFailure } from '../../../shared/bridge/speakerRecords.ts';

/** A refusal that the Voices screen has words for. */
export class VoiceDirectoryError extends Error {
  readonly code: VoiceDirectoryFailure;

  constructor(code: VoiceDirectoryFailure) {
    super(code);
    this.code = code;
  }
}

export function refuse(code: VoiceDirectoryFailure): never {
  throw new VoiceDirectoryError(code);
}

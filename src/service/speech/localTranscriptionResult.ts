import type { ErrorDetails } from '../../shared/codedError.ts';

/** How every local transcription answers. Silence is not a failure of the engine. */
export type LocalTranscriptionResult =
  | { success: true; text: string; warning?: 'truncated' }
  | ({ success: false; message: string; error?: string } & ErrorDetails);

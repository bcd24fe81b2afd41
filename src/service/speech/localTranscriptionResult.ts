import type { ErrorDetails } from '../../shared/codedError.ts';
import type { HowHeard } from '../../shared/speech/howHeard.ts';

/** How every local transcription answers. Silence is not a failure of the engine. */
export type LocalTranscriptionResult =
  | { success: true; text: string; heard?: HowHeard; warning?: 'truncated' }
  | ({ success: false; message: string; error?: string } & ErrorDetails);

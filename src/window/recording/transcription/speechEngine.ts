import type { Bridge } from '../../../shared/bridge/index.ts';
import type { ErrorDetails } from '../../../shared/codedError.ts';
import type { Logger } from '../../../shared/logger.ts';
import { NOTHING_HEARD } from '../../../shared/speech/nothingHeard.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { EngineCore } from '../engine/parts.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import type { BatchRecording, DictationTranscriptionResult } from '../types.ts';

/** Turns a recording into its final text, or fails. A cancel ends an upload; the local engines cannot be interrupted. */
export type SpeechEngine = (
  recording: BatchRecording,
  dictation: Dictation,
) => Promise<DictationTranscriptionResult>;

export interface SpeechEngineNeeds {
  bridge: Pick<Bridge, 'transcribeLocalWhisper' | 'transcribeLocalParakeet'>;
  languageOf: EngineCore['languageOf'];
  getSettings: () => RecordingSettings;
  logger: Logger;
}

/** What engines and the text step tell of a failure beside its message. */
export interface DictationFailure extends Error, ErrorDetails {
  /** Nothing may replace the user's selection any more, so no other engine is tried. */
  selectionEditFatal?: boolean;
}

export const toDictationFailure = (error: unknown): DictationFailure =>
  error instanceof Error ? error : new Error(String(error));

export const heardNothing = ({ code }: ErrorDetails): boolean => code === NOTHING_HEARD.code;

import type { PasteOptions } from '../../../shared/bridge/textInsertion.ts';
import type { BatchAudioMetadata, ProcessingPipeline } from '../types.ts';
import type { DictationLanguage } from './dictationLanguage.ts';
import type { DictationRequest } from './dictationRequest.ts';
import type { EngineState } from './engineState.ts';
import type { ProcessingPipelines } from './processingPipelines.ts';

/** What the engine's parts have in common; each takes from it what it needs. */
export interface EngineCore {
  state: EngineState;
  pipelines: ProcessingPipelines;
  request: DictationRequest;
  language: DictationLanguage;
}

/** Turns a finished recording into the dictation's one outcome, reported through the callbacks. */
export interface TranscriptionPart {
  processAudio(recording: Blob, metadata: BatchAudioMetadata, pipeline: ProcessingPipeline): Promise<void>;
  /** Ends requests whose answer nobody waits for any more. */
  abort(): void;
}

export interface DiscardedRecording {
  audio: Blob;
  durationSeconds: number | null;
  analyticsOccurredAt: string;
  routeKind: RouteKind;
}

/** Marks the history rows of translated dictations. */
export type RouteKind = 'translation' | null;

export interface HistoryPart {
  safePaste(text: string, options?: DictationPasteOptions): Promise<boolean>;
  saveTranscription(text: string, rawText?: string | null, options?: SaveOptions): Promise<boolean>;
  saveDiscardedTranscription(recording: DiscardedRecording): Promise<void>;
}

export type DictationPasteOptions = PasteOptions & { fromStreaming?: boolean };

export interface SaveOptions {
  clientTranscriptionId?: string;
  analyticsOccurredAt?: string;
}

/** Recording over a live connection to a speech provider. */
export interface StreamingPart {
  readonly finalText: string;
  readonly partialText: string;
  shouldUse(): boolean;
  getProviderName(): string;
  warmUp(): Promise<boolean>;
  start(forceDefaultMic?: boolean): Promise<boolean>;
  stop(): Promise<boolean>;
  cancel(): Promise<boolean>;
  /** Whatever still waits for a provider or a model gives up at its next step. */
  requestCancellation(): void;
  replaceMic(replacement: MediaStream, previous: MediaStream): Promise<void>;
  getAudioLevel(): number | null;
  close(): void;
}

import type { PasteOptions } from '../../../shared/bridge/textInsertion.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import type { PcmWorklet } from '../audio/pcmWorklet.ts';
import type { MicrophoneAccess } from '../microphone/microphoneAccess.ts';
import type {
  BatchRecording,
  DictationRecording,
  DictationTranscriptionResult,
  ProcessingPipeline,
  WasCancelled,
} from '../types.ts';
import type { DictationLanguage, ProcessTranscriptionCore } from './dictationLanguage.ts';
import type { DictationRequest } from './dictationRequest.ts';
import type { EngineState } from './engineState.ts';
import type { ProcessingPipelines } from './processingPipelines.ts';

/** What the engine's parts have in common; each takes from it what it needs. */
export interface EngineCore {
  state: EngineState;
  pipelines: ProcessingPipelines;
  request: DictationRequest;
  language: DictationLanguage;
  reasoning: ReasoningPart;
}

/** What a language model does with a transcript. Only an edit of selected text can fail; else the spoken words stand. */
export interface ReasoningPart {
  /** Is ready by the time the user has spoken. */
  warmUp(): void;
  isReasoningAvailable(): Promise<boolean>;
  processTranscriptionCore: ProcessTranscriptionCore;
  /** A stream knows the language that it listened in. */
  followReasoningRoute(
    text: string,
    spokenLanguage: string | undefined,
    wasCancelled: WasCancelled,
  ): Promise<string>;
  cancel(): void;
}

/** Turns a finished recording into the dictation's one outcome, reported through the callbacks. */
export interface TranscriptionPart {
  /** Has the engine ready by the time the user has spoken. */
  warmUp(): void;
  processAudio(recording: BatchRecording, pipeline: ProcessingPipeline): Promise<void>;
  /** Ends requests whose answer nobody waits for any more. */
  abort(): void;
}

/** Brings a dictation into the program in use and into the history. No operation fails. */
export interface HistoryPart {
  /** Answers whether the text reached another program. */
  safePaste(text: string, options?: DictationPasteOptions): Promise<boolean>;
  /** Answers false only when the row could not be stored. */
  saveTranscription(dictation: DictationTranscriptionResult): Promise<boolean>;
  /** Keeps a recording that gave no text, for a retry. */
  saveFailedTranscription(recording: DictationRecording, failure: TranscriptionFailure): Promise<void>;
  saveDiscardedTranscription(recording: DictationRecording): Promise<void>;
  /** Counts it for the usage statistics, which the user may have switched off. */
  reportDictationCompleted(dictation: DictationTranscriptionResult): void;
}

export interface TranscriptionFailure {
  message: string;
  code?: string;
}

export type DictationPasteOptions = PasteOptions & { fromStreaming?: boolean };

/** What the engine lends to its streaming part. */
export interface StreamingSurroundings {
  core: EngineCore;
  history: HistoryPart;
  platform: AudioPlatform;
  worklet: PcmWorklet;
  microphone: MicrophoneAccess;
  /** From now on another microphone takes over when this one fails. */
  beginMicRecovery(stream: MediaStream): void;
  endMicRecovery(): void;
  startBatch(): Promise<boolean>;
}

/** Recording over a live connection to a speech provider. */
export interface StreamingPart {
  readonly streamingFinalText: string;
  readonly streamingPartialText: string;
  shouldUseStreaming(): boolean;
  getStreamingProviderName(): string;
  warmupStreamingConnection(): Promise<boolean>;
  startStreamingRecording(): Promise<boolean>;
  stopStreamingRecording(): Promise<boolean>;
  cancelStreamingRecording(): Promise<boolean>;
  /** Whatever still waits for a provider or a model gives up at its next step. */
  requestCancellation(): void;
  replaceStreamingMic(replacement: MediaStream): Promise<void>;
  getAudioLevel(): number | null;
  close(): void;
}

import type { PasteOptions } from '../../../shared/bridge/textInsertion.ts';
import type { Failure } from '../../../shared/codedError.ts';
import type { AudioPlatform } from '../audio/audioPlatform.ts';
import type { EarlyTranscript, MissedSound } from '../audio/pcmTap.ts';
import type { PcmWorklet } from '../audio/pcmWorklet.ts';
import type { MicrophoneAccess } from '../microphone/microphoneAccess.ts';
import type { BatchRecording, DictationRecording, DictationTranscriptionResult } from '../types.ts';
import type { Dictation } from './dictation.ts';
import type { DictationLanguage, ProcessTranscriptionCore } from './dictationLanguage.ts';
import type { DictationWork } from './dictationWork.ts';
import type { EngineState } from './engineState.ts';

/** What the engine's parts have in common; each takes from it what it needs. */
export interface EngineCore {
  state: EngineState;
  work: DictationWork;
  languageOf(dictation: Dictation): DictationLanguage;
  reasoning: ReasoningPart;
}

/** A microphone that is being recorded. The engine has one at most. */
export interface RunningRecording {
  readonly stream: MediaStream;
  /** From 0 for silence to about 1, or null while nothing can be read. */
  getLevel(): number | null;
  /** Goes on with another microphone. */
  replaceMicrophone(replacement: MediaStream): Promise<void>;
  /** Closes the microphone. */
  finish(): FinishedRecording;
  /** Closes the microphone because the window goes. What was said stays on the disk, to be recovered. */
  abandon(): void;
}

/** What can become of a recording that has ended. Neither fails. */
export interface FinishedRecording {
  /** To be called when it is its turn. For a cancelled dictation it only keeps the recording. */
  makeText(): Promise<void>;
  /** Puts it into the history as a discarded one, where the user wants that. Its text can still be made. */
  setAside(): Promise<void>;
}

/** Opens the microphone for a dictation, which it asks for before it does anything else. */
export interface Recorder {
  /** A microphone that opens after the dictation was cancelled is closed again. */
  open(dictation: Dictation): Promise<RunningRecording>;
}

/** What a language model does with a transcript. Only an edit of selected text can fail; else the spoken words stand. */
export interface ReasoningPart {
  /** Is ready by the time the user has spoken. */
  warmUp(): void;
  isReasoningAvailable(): Promise<boolean>;
  processTranscriptionCore: ProcessTranscriptionCore;
  followReasoningRoute: (text: string, dictation: Dictation) => Promise<string>;
  cancel(): void;
}

/** Turns a finished recording into the dictation's one outcome, reported through the callbacks. */
export interface TranscriptionPart {
  /** Has the engine ready by the time the user has spoken. */
  warmUp(): void;
  /** What transcribes a dictation while it is spoken. Null where the engine gains nothing by it. */
  listenAlong(dictation: Dictation, missed?: MissedSound): EarlyTranscript | null;
  processAudio(recording: BatchRecording, dictation: Dictation): Promise<void>;
}

/** Brings a dictation into the program in use and into the history. No operation fails. */
export interface HistoryPart {
  /** Answers whether the text reached another program. Null where nobody can tell. */
  safePaste(text: string, dictation: Dictation, options?: DictationPasteOptions): Promise<boolean | null>;
  /** Answers false only when the row could not be stored. */
  saveTranscription(dictation: DictationTranscriptionResult): Promise<boolean>;
  /** Keeps a recording that gave no text, for a retry. */
  saveFailedTranscription(recording: DictationRecording, failure: Failure): Promise<void>;
  /** Keeps a recording that the user has cancelled, where he wants that. */
  saveDiscardedTranscription(recording: DictationRecording): Promise<void>;
  /** Counts it for the usage statistics, which the user may have switched off. */
  reportDictationCompleted(dictation: DictationTranscriptionResult): void;
}

export type DictationPasteOptions = PasteOptions & { fromStreaming?: boolean };

/** What the engine lends to its streaming part. */
export interface StreamingSurroundings {
  core: EngineCore;
  history: HistoryPart;
  transcription: Pick<TranscriptionPart, 'processAudio'>;
  platform: AudioPlatform;
  worklet: PcmWorklet;
  microphone: MicrophoneAccess;
  /** Ends the recording of this dictation, if it still runs, as a press would. */
  stopRecording(dictation: Dictation): void;
  isRecorded(dictation: Dictation): boolean;
}

/** Recording over a live connection to a speech provider. */
export interface StreamingPart extends Recorder {
  shouldUseStreaming(): boolean;
  getStreamingProviderName(): string;
  warmupStreamingConnection(): Promise<boolean>;
  close(): void;
}

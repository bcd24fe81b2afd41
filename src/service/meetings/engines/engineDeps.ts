import type { DiarizationSegment } from '../../../shared/bridge/speakerRecords.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { HeardPiece } from '../../../shared/meetings/words/hearTrack.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { getAvailableParallelism } from '../../core/processes/availableParallelism.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import type { ParakeetWsServer } from '../../speech/sherpa/parakeetWsServer.ts';
import type { WhisperServerManager } from '../../speech/whisper/whisperServerManager.ts';

export interface ModelStore {
  isModelDownloaded(model: string): boolean;
  /** A whisper model's file, or the folder of any other. */
  getModelPath(model: string): string;
}

/** The built-in engine and the built-in diarizer: on macOS one program of its own, elsewhere what is on the machine. */
export interface BuiltInHelper {
  /** The program, where it hears by itself. */
  path?: string;
  engineLabel: string;
  diarizerLabel: string;
  /** The id of the engine that hears a language. */
  modelFor(language: string | null): string;
  /** What is spoken where nobody has said it. */
  usualLanguage: string | null;
  /** Null while the speaker models are missing. */
  diarizer: {
    program: string;
    argsFor(wav: string, numSpeakers: number | null): string[];
    parse(output: string): DiarizationSegment[];
  } | null;
}

/** What is on the machine at this moment. Gathered anew for each use: models come and go. */
export interface TranscriptionEngineDeps extends ServerProcessNeeds {
  helper: BuiltInHelper | null;
  /** How the helper is called while it is missing. */
  missingLabels?: Pick<BuiltInHelper, 'engineLabel' | 'diarizerLabel'>;
  qwenHelperPath: string | null;
  qwenCacheDir: string | null;
  whisper: ModelStore;
  parakeet: ModelStore;
  binaries: Record<'whisperServer' | 'sherpaOffline' | 'sherpaOnline', string | null>;
  /** The speech servers that the user dictates with. */
  dictation?: {
    whisper: Pick<WhisperServerManager, 'lendBetweenDictations'>;
    sherpa: Pick<ParakeetWsServer, 'lendBetweenDictations'>;
  };
}

export function builtInHelperOf({ helper }: Pick<TranscriptionEngineDeps, 'helper'>): BuiltInHelper {
  if (!helper) throw new Error("FluidAudio helper isn't installed");
  return helper;
}

export interface WordOptions {
  signal?: AbortSignal | undefined;
  /** Absent or "auto": the model finds it out. */
  language?: string | null | undefined;
  /** Names and terms that the meeting is likely to hold. */
  context?: string | null | undefined;
  /** Told now and then which part of the track lies behind the engine, from 0 to 1. */
  onHeard?: ((part: number) => void) | undefined;
  /** Where what this model hears is kept for the next try, should this one break off. */
  piecesOf?: (model: string) => HeardPieces;
}

export interface HeardPieces {
  known: readonly HeardPiece[];
  add(piece: HeardPiece): void;
}

export type RunOptions = Omit<WordOptions, 'piecesOf'> & { pieces?: HeardPieces | undefined };

export interface Transcription {
  words: TimedWord[];
  /** The id of the speech model behind the engine. */
  model: string;
}

/**
 * About a quarter of the processors stays free for whatever the user does meanwhile. Of two none does: a pass steps back for
 * everybody anyway, and its note is locked for as long as it takes.
 */
export const engineThreads = (): number => clamp(Math.ceil(getAvailableParallelism() * 0.75), 1, 8);
export const sherpaThreads = (): number => Math.min(4, engineThreads());

import { accessSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import type { DiarizationSegment } from '../../shared/bridge/speakerRecords.ts';
import { loadSherpa } from '../sherpa/addon.ts';

export interface DiarizeOptions {
  segmentationModel: string;
  embeddingModel: string;
  /** Above 0 it is the exact count, and the threshold plays no part. */
  numSpeakers?: number;
  /** A cosine distance: a larger one joins more turns into one speaker. */
  threshold?: number;
  /** Seconds: a shorter turn is dropped, a shorter pause is bridged. */
  minDurationOn?: number;
  minDurationOff?: number;
}

/** The user goes on working beside it. */
const THREADS = Math.max(1, Math.min(4, Math.floor(availableParallelism() / 2)));

/** Who speaks when in a 16 kHz mono WAV file, in time order. Speakers are numbered as they first appear. */
export function diarizeWav(wavPath: string, options: DiarizeOptions): DiarizationSegment[] {
  const { segmentationModel, embeddingModel, numSpeakers = -1, threshold = 0.55 } = options;
  // The library ends the process over a missing file, without a word that would help.
  for (const path of [wavPath, segmentationModel, embeddingModel]) accessSync(path);
  const sherpa = loadSherpa();
  const diarizer = new sherpa.OfflineSpeakerDiarization({
    segmentation: { pyannote: { model: segmentationModel }, numThreads: THREADS },
    embedding: { model: embeddingModel, numThreads: THREADS },
    clustering: { numClusters: numSpeakers > 0 ? numSpeakers : -1, threshold },
    minDurationOn: options.minDurationOn ?? 0.2,
    minDurationOff: options.minDurationOff ?? 0.5,
  });
  const { sampleRate, samples } = sherpa.readWave(wavPath);
  if (sampleRate !== diarizer.sampleRate) {
    throw new Error(`Expected audio at ${diarizer.sampleRate} Hz, but it has ${sampleRate} Hz`);
  }
  const turns = samples.length > 0 ? diarizer.process(samples) : [];
  const speakers = [...new Set(turns.map(({ speaker }) => speaker))];
  return turns.map(({ start, end, speaker }) => ({
    start,
    end,
    speaker: `speaker_${speakers.indexOf(speaker)}`,
  }));
}

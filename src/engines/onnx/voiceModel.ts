import { accessSync } from 'node:fs';
import { loadSherpa } from '../sherpa/addon.ts';

/** Null for a clip that is too short to tell a voice by. */
export type ExtractVoice = (samples: Float32Array) => Float32Array<ArrayBuffer> | null;

/** The library computes the input features that this model was trained with. */
export function loadVoiceModel(model: string): ExtractVoice {
  accessSync(model);
  const extractor = new (loadSherpa().SpeakerEmbeddingExtractor)({ model, numThreads: 2 });
  return (samples) => {
    if (samples.length === 0) return null;
    const stream = extractor.createStream();
    stream.acceptWaveform({ sampleRate: 16_000, samples });
    stream.inputFinished();
    return extractor.isReady(stream) ? Float32Array.from(extractor.compute(stream, false)) : null;
  };
}

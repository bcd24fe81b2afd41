import { clamp } from '../../../shared/clamp.ts';

/** How well a piece of the microphone's sound is explained by what the loudspeakers played just before. */
export interface EchoMatch {
  correlation: number;
  /** The share of its energy that is left when the best-scaled excerpt is taken away. */
  residualRatio: number;
  explainedRatio: number;
  systemRms: number;
}

export const NO_ECHO_MATCH: EchoMatch = { correlation: 0, residualRatio: 1, explainedRatio: 0, systemRms: 0 };

/** 500 ms, tried in steps of 5 ms. */
export const MAX_LAG_SAMPLES = 12_000;
const LAG_STEP_SAMPLES = 120;

/** `reference` ends now, and is longer than `mic` by the largest lag. */
export function findBestEchoMatch(mic: Float32Array, reference: Float32Array): EchoMatch {
  let micEnergy = 0;
  for (const sample of mic) micEnergy += sample * sample;
  let best = NO_ECHO_MATCH;
  for (let lag = 0; lag <= MAX_LAG_SAMPLES; lag += LAG_STEP_SAMPLES) {
    const start = reference.length - lag - mic.length;
    let systemEnergy = 0;
    let dot = 0;
    for (let index = 0; index < mic.length; index++) {
      const played = reference[start + index] ?? 0;
      systemEnergy += played * played;
      dot += played * (mic[index] ?? 0);
    }
    const correlation = systemEnergy > 0 ? dot / Math.sqrt(micEnergy * systemEnergy) : 0;
    if (correlation <= best.correlation) continue;
    // With the best gain, dot / systemEnergy, this is exactly the share that the excerpt explains.
    const explainedRatio = clamp(correlation ** 2, 0, 1);
    const systemRms = Math.sqrt(systemEnergy / mic.length);
    best = { correlation, residualRatio: 1 - explainedRatio, explainedRatio, systemRms };
  }
  return best;
}

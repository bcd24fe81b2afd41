import { centroidOf } from '../../../shared/speakers/voiceVector.ts';
import type { Samples } from '../../../shared/speech/planChunks.ts';
import { type Embed, MAX_EMBEDDING_SECONDS, MIN_SEGMENT_SECONDS } from './speakerEmbeddings.ts';

/** Below this a window says little about a voice, so shorter ones count only for a speaker who has no longer one. */
export const LONG_WINDOW_SECONDS = 4;
/** Word timings can overrun a turn, into the neighbour's voice. */
export const EDGE_TRIM_SECONDS = 0.25;
const WINDOWS_PER_SPEAKER = 4;

export const CALL_SPEAKER_PREFIX = 'remote_';

/** In seconds from the start of the call's track. */
export interface CallTurn {
  speaker: string;
  timestamp: number;
  end: number;
}

interface CallTrack {
  segments: readonly CallTurn[];
  /** Mono. */
  samples: Samples;
  sampleRate: number;
  embed: Embed;
}

/** The middles of a speaker's longest turns: short ones tend to be interjections, cut off or spoken over. */
export function embeddingWindows(turns: readonly CallTurn[]): Array<{ start: number; end: number }> {
  const usable = turns
    .map(({ timestamp, end }) => ({ start: timestamp + EDGE_TRIM_SECONDS, end: end - EDGE_TRIM_SECONDS }))
    .map((window) => ({ ...window, length: window.end - window.start }))
    .filter(({ length }) => length >= MIN_SEGMENT_SECONDS);
  const long = usable.filter(({ length }) => length >= LONG_WINDOW_SECONDS);
  return (long.length > 0 ? long : usable)
    .sort((a, b) => b.length - a.length)
    .slice(0, WINDOWS_PER_SPEAKER)
    .map(({ start, end, length }) => {
      const excess = Math.max(0, length - MAX_EMBEDDING_SECONDS) / 2;
      return { start: start + excess, end: end - excess };
    });
}

async function fingerprintOf(turns: readonly CallTurn[], { samples, sampleRate, embed }: CallTrack) {
  const vectors: Float32Array[] = [];
  for (const { start, end } of embeddingWindows(turns)) {
    const clip = samples.subarray(
      Math.max(0, Math.floor(start * sampleRate)),
      Math.max(0, Math.floor(end * sampleRate)),
    );
    if (clip.length < MIN_SEGMENT_SECONDS * sampleRate) continue;
    const vector = await embed(Float32Array.from(clip, (sample) => sample / 32_768));
    if (vector) vectors.push(vector);
  }
  return centroidOf(vectors);
}

/** One fingerprint of length 1 for each speaker of the call who said enough. */
export async function embedCallSpeakers(track: CallTrack): Promise<Map<string, Float32Array>> {
  const fingerprints = new Map<string, Float32Array>();
  for (const speaker of new Set(track.segments.map((turn) => turn.speaker))) {
    if (!speaker.startsWith(CALL_SPEAKER_PREFIX) || speaker === `${CALL_SPEAKER_PREFIX}unknown`) continue;
    const turns = track.segments.filter((turn) => turn.speaker === speaker);
    const fingerprint = await fingerprintOf(turns, track);
    if (fingerprint) fingerprints.set(speaker, fingerprint);
  }
  return fingerprints;
}

import type { MeetingTrackKind } from '../../../shared/bridge/meetingRecords.ts';
import { viewOf } from '../../../shared/speech/audioUtils.ts';

export interface ChunkStats {
  rms: number;
  peak: number;
  sampleCount: number;
}

export type MicChunkVerdict =
  { action: 'send' } | { action: 'zero' | 'skip'; reason: 'silence' | 'system_dominant' | 'bleed_floor' };

const MEETING_MIC_SILENCE_RMS = 0.0015;
const MEETING_MIC_SILENCE_PEAK = 0.05;
const MEETING_MIC_BLEED_RMS_CEILING = 0.018;
const MEETING_MIC_BLEED_PEAK_CEILING = 0.07;
const FULL_SCALE = 32_767;

export function computeChunkStats(pcm: Uint8Array): ChunkStats {
  const view = viewOf(pcm);
  const sampleCount = pcm.byteLength >> 1;
  let sum = 0;
  let peak = 0;
  for (let index = 0; index < sampleCount; index++) {
    const sample = view.getInt16(index * 2, true);
    sum += sample * sample;
    peak = Math.max(peak, Math.abs(sample));
  }
  const rms = sampleCount > 0 ? Math.sqrt(sum / sampleCount) / FULL_SCALE : 0;
  return { rms, peak: peak / FULL_SCALE, sampleCount };
}

export const isAudible = ({ rms, peak }: ChunkStats): boolean =>
  rms >= MEETING_MIC_SILENCE_RMS || peak >= MEETING_MIC_SILENCE_PEAK;

/** Silence is not transcribed, and a quiet microphone while the others speak is only the loudspeakers. */
export function resolveMicChunkAction(
  chunk: ChunkStats & { mode: 'local' | 'streaming'; source: MeetingTrackKind; isSystemSpeaking(): boolean },
): MicChunkVerdict {
  const isLocal = chunk.mode === 'local';
  const isMic = chunk.source === 'mic';
  if (chunk.sampleCount === 0 || !(isLocal || isMic)) return { action: 'send' };
  const action = isLocal ? 'skip' : 'zero';
  if (!isAudible(chunk)) return { action, reason: 'silence' };
  const isQuiet = chunk.rms < MEETING_MIC_BLEED_RMS_CEILING && chunk.peak < MEETING_MIC_BLEED_PEAK_CEILING;
  if (isMic && isQuiet && chunk.isSystemSpeaking()) {
    return { action, reason: isLocal ? 'system_dominant' : 'bleed_floor' };
  }
  return { action: 'send' };
}

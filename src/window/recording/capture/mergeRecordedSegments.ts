import type { RecordingBridge } from '../recordingBridge.ts';
import { isEmptyRecording } from '../rules/finishedRecording.ts';

/** The service joins no more at once. */
const MOST_AT_ONCE = 100;

type Merge = Pick<RecordingBridge, 'mergeAudioSegments'>;

async function join(segments: readonly Blob[], bridge: Merge): Promise<Blob> {
  const [first] = segments;
  if (first && segments.length === 1) return first;
  const payload = segments.map(async (segment) => ({
    buffer: new Uint8Array(await segment.arrayBuffer()),
    mimeType: segment.type || 'audio/webm',
  }));
  const merged = await bridge.mergeAudioSegments(await Promise.all(payload));
  if (!merged?.success) throw new Error(merged?.error || 'Failed to merge audio segments');
  return new Blob([new Uint8Array(merged.buffer)], { type: merged.mimeType });
}

/** Joins what each microphone of a recording gave. Null when no piece holds audio; fails when the service cannot join them. */
export async function mergeRecordedSegments(segments: readonly Blob[], bridge: Merge): Promise<Blob | null> {
  let pieces = segments.filter(({ size }) => !isEmptyRecording(size));
  while (pieces.length > 1) {
    const joined: Blob[] = [];
    for (let first = 0; first < pieces.length; first += MOST_AT_ONCE)
      joined.push(await join(pieces.slice(first, first + MOST_AT_ONCE), bridge));
    pieces = joined;
  }
  return pieces[0] ?? null;
}

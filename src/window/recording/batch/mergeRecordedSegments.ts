import type { RecordingBridge } from '../recordingBridge.ts';
import { isEmptyRecording } from '../rules/finishedRecording.ts';

/** Joins what each microphone of a recording gave. Null when no piece holds audio; fails when the service cannot join them. */
export async function mergeRecordedSegments(
  segments: readonly Blob[],
  bridge: Pick<RecordingBridge, 'mergeAudioSegments'>,
): Promise<Blob | null> {
  const usable = segments.filter(({ size }) => !isEmptyRecording(size));
  if (usable.length <= 1) return usable[0] ?? null;
  const payload = usable.map(async (segment) => ({
    buffer: new Uint8Array(await segment.arrayBuffer()),
    mimeType: segment.type || 'audio/webm',
  }));
  const merged = await bridge.mergeAudioSegments(await Promise.all(payload));
  if (!merged?.success) throw new Error(merged?.error || 'Failed to merge audio segments');
  return new Blob([new Uint8Array(merged.buffer)], { type: merged.mimeType });
}

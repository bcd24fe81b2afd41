import { MEETING_STREAM_SAMPLE_RATE } from '../../../shared/speech/audioUtils.ts';
import type { MeetingChunk } from '../live/records.ts';

/** 100 ms, which stays below the largest frame that a streaming provider takes. */
const SILENCE = new Uint8Array(4800);
const SAMPLES_PER_MS = MEETING_STREAM_SAMPLE_RATE / 1000;

export interface MeetingAudioTimeline {
  markRestart(): void;
  write(bytes: Uint8Array, emit: (chunk: MeetingChunk) => void): void;
}

/** Keeps a capture's samples on the wall clock: the time that a restart took is filled with silence. */
export function createMeetingAudioTimeline({
  now = () => performance.now(),
  wallNow = Date.now,
} = {}): MeetingAudioTimeline {
  let first: { arrival: number; wallTime: number } | undefined;
  let samples = 0;
  let isRecovering = false;
  return {
    markRestart() {
      isRecovering = true;
    },
    write(bytes, emit) {
      const arrival = now();
      first ??= { arrival, wallTime: wallNow() };
      const { wallTime } = first;
      const pass = (piece: Uint8Array, synthetic: boolean) => {
        emit({ bytes: piece, synthetic, capturedAt: wallTime + samples / SAMPLES_PER_MS });
        samples += piece.byteLength / 2;
      };
      const expected = isRecovering ? Math.round((arrival - first.arrival) * SAMPLES_PER_MS) : 0;
      while (samples < expected) pass(SILENCE.subarray(0, (expected - samples) * 2), true);
      isRecovering = false;
      pass(bytes, false);
    },
  };
}

import type { PcmTap } from '../audio/pcmTap.ts';
import type { SegmentRecorder } from '../audio/segmentRecorder.ts';
import type { LocalSpeechGateState } from '../rules/speechGate.ts';
import type { PreparedCapture } from '../types.ts';
import type { InputMeter } from './inputMeter.ts';
import type { LivePreview } from './livePreview.ts';
import type { SafeCopy } from './safeCopy.ts';

interface Segment {
  recorder: SegmentRecorder;
  stream: MediaStream;
  /** Settles once the recorder has ended and its audio is among the recording's segments. */
  banked: Promise<void>;
}

/** One batch recording with all that listens to it, so that nothing of it can reach the next one. */
export class ActiveRecording {
  /** Epoch milliseconds at which its audio begins. */
  readonly startedAt: number;
  readonly meter: InputMeter;
  readonly safeCopy: SafeCopy;
  readonly pcmTap: PcmTap | null;
  readonly livePreview: LivePreview | null;
  /** What its recorders have delivered so far, one piece for each microphone. */
  readonly segments: Blob[] = [];
  /** Null while its microphone is dead and no replacement has come. */
  current: Segment | null = null;
  isSwappingMic = false;
  ending: 'finish' | 'discard' | null = null;
  readonly #meteredFromStart: boolean;
  #wav: ReturnType<PcmTap['stop']> | undefined;

  constructor(capture: PreparedCapture, startedAt: number, meter: InputMeter, safeCopy: SafeCopy) {
    this.startedAt = startedAt;
    this.meter = meter;
    this.safeCopy = safeCopy;
    this.pcmTap = capture.pcmTap;
    this.livePreview = capture.livePreview;
    this.#meteredFromStart = !capture.recorder?.hasAudio;
  }

  /** Nothing when speech from before the meter could hide a silent rest. */
  get speechGate(): LocalSpeechGateState | null {
    return this.#meteredFromStart ? this.meter.speechGate : null;
  }

  /** `onEnded` runs when the recorder has ended, whoever ended it. */
  record(recorder: SegmentRecorder, stream: MediaStream, onEnded: () => void): void {
    this.safeCopy.follow(recorder);
    const banked = recorder.finished.then((audio) => {
      if (audio.size > 0) this.segments.push(audio);
      this.current = null;
      onEnded();
    });
    this.current = { recorder, stream, banked };
  }

  /** Everything that listens moves to the new microphone and keeps what it has heard. */
  attach(replacement: MediaStream): void {
    this.meter.attach(replacement);
    this.livePreview?.attach(replacement);
    this.pcmTap?.attach(replacement);
  }

  /** The 16 kHz copy. Its last samples take as long to arrive as the recorder's, so both are asked for at once. */
  finishWav(): ReturnType<PcmTap['stop']> | undefined {
    this.#wav ??= this.pcmTap?.stop();
    return this.#wav;
  }

  closeListeners(): void {
    this.meter.close();
    this.livePreview?.close();
    this.pcmTap?.close();
  }
}

import { GrowingSound } from '../audio/growingSound.ts';
import type { EarlyTranscript, MissedSound } from '../audio/pcmTap.ts';
import { SegmentRecorder } from '../audio/segmentRecorder.ts';
import type { SafeCopy } from '../capture/safeCopy.ts';
import type { LocalSpeechGateState } from '../rules/speechGate.ts';
import type { PreparedCapture } from '../types.ts';
import type { InputMeter } from './inputMeter.ts';

interface Segment {
  recorder: SegmentRecorder;
  /** Settles once the recorder has ended and its audio is among the recording's segments. */
  banked: Promise<void>;
}

interface ActiveRecordingNeeds {
  capture: PreparedCapture;
  /** Epoch milliseconds at which its audio begins. */
  startedAt: number;
  meter: InputMeter;
  safeCopy: SafeCopy;
  createRecorder(stream: MediaStream): MediaRecorder;
  releaseMicrophone(stream: MediaStream): void;
  /** The recorder has ended by itself, as it does when its microphone dies. */
  onRecorderLost(): void;
}

/** One batch recording with all that listens to it, so that nothing of it can reach the next one. */
export class ActiveRecording {
  readonly startedAt: number;
  readonly meter: InputMeter;
  readonly safeCopy: SafeCopy;
  /** What its recorders have delivered so far, one piece for each microphone. */
  readonly segments: Blob[] = [];
  readonly #needs: ActiveRecordingNeeds;
  readonly #meteredFromStart: boolean;
  /** Null while its microphone is dead and no replacement has come. */
  #current: Segment | null = null;
  #isSwappingMic = false;
  #hasEnded = false;
  #wav: Promise<Uint8Array<ArrayBuffer> | null> | undefined;

  constructor(needs: ActiveRecordingNeeds) {
    const { capture, startedAt, meter, safeCopy, createRecorder } = needs;
    this.#needs = needs;
    this.startedAt = startedAt;
    this.meter = meter;
    this.safeCopy = safeCopy;
    this.#meteredFromStart = !capture.recorder?.hasAudio;
    this.#record(capture.recorder ?? new SegmentRecorder(createRecorder(capture.stream)), capture.stream);
  }

  get livePreview() {
    return this.#needs.capture.livePreview;
  }

  /** Has it transcribed while it goes on. */
  hearAlong(listen: (missed: MissedSound) => EarlyTranscript | null): void {
    const { pcmTap } = this.#needs.capture;
    const sound = new GrowingSound();
    const recorded = () => this.segments[0] ?? this.#current?.recorder.recorded ?? new Blob();
    pcmTap?.transcribe(listen({ by: () => pcmTap.missedBy, decode: () => sound.decode(recorded()) }));
  }

  get early(): EarlyTranscript | null {
    return this.#needs.capture.pcmTap?.early ?? null;
  }

  /** Nothing when speech from before the meter could hide a silent rest. */
  get speechGate(): LocalSpeechGateState | null {
    return this.#meteredFromStart ? this.meter.speechGate : null;
  }

  /** Everything that listens moves to the new microphone and keeps what it has heard. */
  async replaceMicrophone(replacement: MediaStream): Promise<void> {
    const { capture, createRecorder } = this.#needs;
    this.#isSwappingMic = true;
    try {
      this.#current?.recorder.stop();
      await this.#current?.banked;
      if (this.#hasEnded) throw new Error('The recording has ended');
      for (const listener of [this.meter, capture.livePreview, capture.pcmTap]) listener?.attach(replacement);
      this.#record(new SegmentRecorder(createRecorder(replacement)), replacement);
    } finally {
      this.#isSwappingMic = false;
    }
  }

  /**
   * Settles when the last of its audio is among the segments. The last samples of the 16 kHz copy take as long to
   * arrive, so both are asked for at once.
   */
  async end(): Promise<void> {
    this.#hasEnded = true;
    this.#wav ??= this.#needs.capture.pcmTap?.stop();
    this.#current?.recorder.stop();
    this.meter.close();
    await this.#current?.banked;
  }

  /** The 16 kHz copy, where that is whole. */
  async wav(): Promise<Uint8Array<ArrayBuffer> | null> {
    return (await this.#wav) ?? null;
  }

  #record(recorder: SegmentRecorder, stream: MediaStream): void {
    this.safeCopy.follow(recorder);
    const banked = recorder.finished.then((audio) => {
      if (audio.size > 0) this.segments.push(audio);
      this.#current = null;
      this.#needs.releaseMicrophone(stream);
      if (!this.#hasEnded && !this.#isSwappingMic) this.#needs.onRecorderLost();
    });
    this.#current = { recorder, banked };
  }
}

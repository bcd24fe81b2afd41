import type { Logger } from '../../../shared/logger.ts';
import { readAudioLevel } from '../audio/audioLevel.ts';
import { type AudioPlatform, resumeInBackground } from '../audio/audioPlatform.ts';
import {
  createLocalSpeechGateState,
  type LocalSpeechGateState,
  recordLocalSpeechWindow,
} from '../rules/speechGate.ts';

const FFT_SIZE = 2048;
const WINDOW_PERIOD_MS = 100;
/** A short word. */
const MOST_UNHEARD_MS = 500;

interface InputMeterNeeds {
  platform: Pick<AudioPlatform, 'createListeningContext'>;
  logger: Logger;
}

/** Measures the microphone of one recording, for the speech gate and for the waveform on screen. */
export class InputMeter {
  readonly #startedAt = performance.now();
  #speechGate: LocalSpeechGateState | null = null;
  readonly #context: AudioContext | null = null;
  readonly #analyser: AnalyserNode | null = null;
  readonly #buffer = new Uint8Array(FFT_SIZE);
  #source: MediaStreamAudioSourceNode | null = null;
  #interval: ReturnType<typeof setInterval> | undefined;

  constructor(stream: MediaStream, { platform, logger }: InputMeterNeeds) {
    try {
      this.#context = platform.createListeningContext();
      resumeInBackground(this.#context);
      this.#analyser = this.#context.createAnalyser();
      this.#analyser.fftSize = FFT_SIZE;
      this.attach(stream);
      this.#speechGate = createLocalSpeechGateState();
      this.#interval = setInterval(() => this.#recordWindow(), WINDOW_PERIOD_MS);
    } catch (error) {
      logger.warn('Audio level gate setup failed, skipping', { error: String(error) }, 'audio');
    }
  }

  /** What it has measured, or null when it could not hear all: no measurement lets a recording through. */
  get speechGate(): LocalSpeechGateState | null {
    return this.#speechGate;
  }

  /** A replaced microphone continues the same measurement. */
  attach(stream: MediaStream): void {
    if (!this.#context || !this.#analyser) return;
    this.#source?.disconnect();
    this.#source = this.#context.createMediaStreamSource(stream);
    this.#source.connect(this.#analyser);
  }

  /** From 0 for silence to about 1, or null while nothing can be read. */
  getLevel(): number | null {
    if (!this.#context || !this.#analyser) return null;
    resumeInBackground(this.#context);
    return this.#context.state === 'running' ? readAudioLevel(this.#analyser, this.#buffer).rms : null;
  }

  close(): void {
    clearInterval(this.#interval);
    if (this.#context?.state !== 'closed') this.#context?.close().catch(() => undefined);
  }

  /**
   * A stalled context reads flat silence, which must not count as a measurement. On a busy machine a context falls
   * behind, and what was said meanwhile never reaches it.
   */
  #recordWindow(): void {
    if (!this.#analyser || !this.#speechGate || this.#context?.state !== 'running') return;
    const { rms, peak } = readAudioLevel(this.#analyser, this.#buffer);
    recordLocalSpeechWindow(this.#speechGate, rms, peak);
    const unheardMs = performance.now() - this.#startedAt - this.#context.currentTime * 1000;
    if (unheardMs > MOST_UNHEARD_MS) this.#speechGate = null;
  }
}

import { delay } from '../../src/shared/async/delay.ts';
import {
  FakeAudio,
  FakeAudioContext,
  FakeStream,
  FakeTrack,
} from '../../src/window/recording/testing/fakeAudio.ts';
import type { Hour } from './hour.ts';
import { samplesOf } from './spokenWords.ts';

const PIECE_MS = 250;
const FRAME_MS = 50;
const FRAME_SAMPLES = 800;
const LOUD = { sample: 3000, level: 170 };
const QUIET = { sample: 5, level: 128 };

/** Hands its sound over each quarter of a second, and the rest a little after its end. */
class WordRecorder {
  state: RecordingState = 'inactive';
  readonly mimeType = 'audio/webm';
  ondataavailable: (event: { data: Blob }) => void = () => undefined;
  onstop: () => void = () => undefined;
  readonly #restMs: number;
  #heard = '.'.repeat(300);
  #pieces: ReturnType<typeof setInterval> | undefined;

  constructor(stream: FakeStream, restMs: number) {
    this.#restMs = restMs;
    stream.tracks[0]?.addEventListener('ended', () => this.stop());
  }

  start(): void {
    this.state = 'recording';
    this.#pieces = setInterval(() => this.#handOver(), PIECE_MS);
  }

  hear(word: string): void {
    if (this.state === 'recording') this.#heard += ` ${word} `;
  }

  stop(): void {
    if (this.state === 'inactive') return;
    this.state = 'inactive';
    clearInterval(this.#pieces);
    setTimeout(() => {
      this.#handOver();
      this.onstop();
    }, this.#restMs);
  }

  #handOver(): void {
    const data = new Blob([this.#heard]);
    this.#heard = '';
    if (data.size > 0) this.ondataavailable({ data });
  }
}

/** Hands over the 16 kHz copy, as the page's worklet does. */
class WordWorklet {
  source: FakeStream | null = null;
  readonly port = {
    onmessage: (_event: { data: unknown }): void => undefined,
    postMessage: (message: string): void => {
      if (message !== 'stop') return;
      clearInterval(this.#frames);
      this.port.onmessage({ data: 'flushed' });
    },
  };
  readonly #words: string[] = [];
  readonly #frames: ReturnType<typeof setInterval>;

  constructor(isLoud: () => boolean) {
    this.#frames = setInterval(() => {
      if (!this.source?.isOpen) return;
      const samples = new Int16Array(FRAME_SAMPLES).fill((isLoud() ? LOUD : QUIET).sample);
      samples.set(samplesOf(this.#words.shift() ?? ''), 10);
      this.port.onmessage({ data: samples.buffer });
    }, FRAME_MS);
  }

  hear(word: string): void {
    if (this.source?.isOpen) this.#words.push(word);
  }

  disconnect(): void {
    clearInterval(this.#frames);
  }
}

/** The user's microphone, which he may change for another one while he speaks. */
export class Microphone {
  readonly platform;
  readonly #hour: Hour;
  readonly #audio = new FakeAudio();
  readonly #recorders: WordRecorder[] = [];
  readonly #worklets: WordWorklet[] = [];
  #isLoud = false;
  #changes = 0;

  constructor(hour: Hour) {
    this.#hour = hour;
    const { mediaDevices, platform } = this.#audio;
    mediaDevices.open = async () => {
      await delay(hour.is(0.03) ? hour.between(800, 4000) : hour.between(10, 120));
      return new FakeStream([new FakeTrack(`mic${this.#changes}`)]);
    };
    this.platform = Object.assign(platform, {
      createRecorder: (stream: FakeStream) =>
        this.#keep(this.#recorders, new WordRecorder(stream, hour.between(2, 40))),
      createWorkletNode: () => this.#keep(this.#worklets, new WordWorklet(() => this.#isLoud)),
      createListeningContext: () => this.#createContext(),
    });
  }

  get openCount(): number {
    return this.#audio.mediaDevices.openCount;
  }

  /** Answers whether it was recorded. */
  async say(word: string, ms: number): Promise<boolean> {
    this.#isLoud = true;
    for (const listener of [...this.#recorders, ...this.#worklets]) listener.hear(word);
    const isRecorded = this.#recorders.some(({ state }) => state === 'recording');
    await delay(ms);
    this.#isLoud = false;
    return isRecorded;
  }

  change(): void {
    const { mediaDevices } = this.#audio;
    this.#hour.tell('changes the microphone');
    const deviceId = `mic${++this.#changes}`;
    mediaDevices.devices = [{ kind: 'audioinput', deviceId, groupId: '', label: deviceId }];
    for (const { tracks } of mediaDevices.opened)
      for (const track of tracks) if (track.readyState === 'live') track.die();
    mediaDevices.change();
  }

  #keep<Listener>(listeners: Listener[], listener: Listener): Listener {
    listeners.push(listener);
    return listener;
  }

  #createContext(): FakeAudioContext {
    const context = new FakeAudioContext();
    const since = performance.now();
    return Object.defineProperties(context, {
      level: { get: () => (this.#isLoud ? LOUD : QUIET).level },
      currentTime: { get: () => (performance.now() - since) / 1000 },
    });
  }
}

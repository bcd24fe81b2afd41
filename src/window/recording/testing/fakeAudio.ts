// A microphone, its recorder and its audio graph, driven by hand. For tests only.

import type { AudioPlatform } from '../audio/audioPlatform.ts';

export class FakeTrack extends EventTarget {
  readonly kind = 'audio';
  readyState: MediaStreamTrackState = 'live';
  muted = false;
  readonly label: string;
  readonly deviceId: string;

  constructor(deviceId = 'mic', label = 'Microphone') {
    super();
    this.deviceId = deviceId;
    this.label = label;
  }

  getSettings(): MediaTrackSettings {
    return { deviceId: this.deviceId };
  }

  /**
   * Fires no `ended` event, as with a real track: that event is for a track that ends without
   * being told to, which `die` plays.
   */
  stop(): void {
    this.readyState = 'ended';
  }

  /**
   * The copy starts live and unmuted with the same device. Stopping one of the two leaves the
   * other as it is.
   */
  clone(): FakeTrack {
    return new FakeTrack(this.deviceId, this.label);
  }

  /**
   * The flag changes before the event, so a listener that reads `muted` sees the new value.
   */
  setMuted(muted: boolean): void {
    this.muted = muted;
    this.dispatchEvent(new Event(muted ? 'mute' : 'unmute'));
  }

  /** As when its device is unplugged. */
  die(): void {
    this.readyState = 'ended';
    this.dispatchEvent(new Event('ended'));
  }
}

export class FakeStream {
  readonly tracks: FakeTrack[];

  /**
   * The default is built anew at each call, so two streams made without arguments share no track.
   */
  constructor(tracks = [new FakeTrack()]) {
    this.tracks = tracks;
  }

  getTracks(): FakeTrack[] {
    return this.tracks;
  }

  getAudioTracks(): FakeTrack[] {
    return this.tracks;
  }

  /**
   * One live track is enough. A stream without tracks counts as closed.
   */
  get isOpen(): boolean {
    return this.tracks.some(({ readyState }) => readyState === 'live');
  }

  asMediaStream(): MediaStream {
    return this as unknown as MediaStream;
  }
}

/** Its last data and its stop event come only when the test says so. */
export class FakeRecorder {
  state: RecordingState = 'inactive';
  readonly mimeType = 'audio/webm';
  ondataavailable: (event: { data: Blob }) => void = () => undefined;
  onstop: () => void = () => undefined;

  start(): void {
    this.state = 'recording';
  }

  /**
   * Changes the state and nothing more. Code that waits for `onstop` goes on waiting until the
   * test calls `finish`.
   */
  stop(): void {
    this.state = 'inactive';
  }

  /**
   * Pads short text with dots to 300 characters: 'abc' arrives as 'abc' and 297 dots. Longer text
   * is not cut.
   */
  deliver(text: string): void {
    this.ondataavailable({ data: new Blob([text.padEnd(300, '.')]) });
  }

  /** Delivers the rest and ends. */
  finish(rest = ''): void {
    this.state = 'inactive';
    // The data has to come before `onstop`, or a listener would put the recording together without
    // its last piece.
    if (rest) this.deliver(rest);
    this.onstop();
  }
}

export class FakeWorkletNode {
  readonly port = {
    onmessage: (_event: { data: unknown }): void => undefined,
    // The answer to 'stop' comes within the same call, through whatever handler is set by then.
    // With `flushes` set to false it never comes, which plays a worklet that hangs.
    postMessage: (message: string): void => {
      if (message === 'stop' && this.flushes) this.port.onmessage({ data: 'flushed' });
    },
  };
  flushes = true;
  source: FakeStream | null = null;

  disconnect(): void {}

  /**
   * Samples are 16-bit and wrap: 32767 stays, 32768 becomes -32768.
   */
  hear(samples: number[]): void {
    this.port.onmessage({ data: Int16Array.from(samples).buffer });
  }
}

export class FakeAudioContext {
  state: AudioContextState = 'running';
  currentTime = 0;
  /** What an analyser reads: one byte for every sample, 128 for silence. */
  level = 128;
  readonly audioWorklet = { addModule: (): Promise<void> => Promise.resolve() };

  createMediaStreamSource(stream: FakeStream) {
    return {
      // Writes the stream onto the node it is connected to, so a test can see what feeds a
      // worklet. `disconnect` leaves that entry in place.
      connect: (node: { source?: FakeStream | null }) => {
        node.source = stream;
      },
      disconnect: () => undefined,
    };
  }

  createAnalyser() {
    // `level` is read at each call, so a test can change the loudness after the analyser was made.
    return { fftSize: 2048, getByteTimeDomainData: (buffer: Uint8Array) => buffer.fill(this.level) };
  }

  async resume(): Promise<void> {
    this.state = 'running';
  }

  async suspend(): Promise<void> {
    this.state = 'suspended';
  }

  async close(): Promise<void> {
    this.state = 'closed';
  }
}

export class FakeMediaDevices extends EventTarget {
  devices: Pick<MediaDeviceInfo, 'kind' | 'deviceId' | 'groupId' | 'label'>[] = [
    { kind: 'audioinput', deviceId: 'mic', groupId: '', label: 'Microphone' },
  ];
  readonly opened: FakeStream[] = [];
  /** What was asked for, in order. */
  readonly requests: MediaTrackConstraints[] = [];
  /**
   * A test replaces it to refuse, to delay or to hand out a stream of its own.
   */
  open: (constraints: MediaTrackConstraints) => Promise<FakeStream> | FakeStream = () => new FakeStream();

  async enumerateDevices() {
    return this.devices;
  }

  async getUserMedia({ audio }: { audio: MediaTrackConstraints }): Promise<FakeStream> {
    // Noted before `open` runs, so a refused request shows in `requests` but not in `opened`.
    this.requests.push(audio);
    const stream = await this.open(audio);
    this.opened.push(stream);
    return stream;
  }

  change(): void {
    this.dispatchEvent(new Event('devicechange'));
  }

  /**
   * Opened streams that still have a live track. Zero means that the code under test has let go of
   * the microphone; streams from `createStream` are not counted.
   */
  get openCount(): number {
    return this.opened.filter(({ isOpen }) => isOpen).length;
  }
}

export class FakeAudio {
  readonly mediaDevices = new FakeMediaDevices();
  readonly recorders: FakeRecorder[] = [];
  readonly contexts: FakeAudioContext[] = [];
  readonly worklets: FakeWorkletNode[] = [];
  /** What the audio graph waits for before it can be built. */
  workletModule = Promise.resolve();
  /** Streams that the idle hold made of its master's clones. */
  readonly clones: FakeStream[] = [];

  /**
   * The fakes have just the members that are used, hence the cast. Whatever the factories make is
   * also kept in the lists above, in order of creation.
   */
  readonly platform = {
    mediaDevices: this.mediaDevices,
    createOutputContext: () => this.#createContext(),
    createListeningContext: () => this.#createContext(),
    createWorkletNode: () => {
      const node = new FakeWorkletNode();
      this.worklets.push(node);
      return node;
    },
    createRecorder: () => {
      const recorder = new FakeRecorder();
      this.recorders.push(recorder);
      return recorder;
    },
    createStream: (tracks: FakeTrack[]) => {
      const stream = new FakeStream(tracks);
      this.clones.push(stream);
      return stream;
    },
  } as unknown as AudioPlatform;

  #createContext(): FakeAudioContext {
    const context = new FakeAudioContext();
    // Reads `workletModule` when the module is added, so a test can still swap the promise after
    // the context exists.
    context.audioWorklet.addModule = () => this.workletModule;
    this.contexts.push(context);
    return context;
  }
}

/** What the window's runtime offers for sound. Tests pass their own. */
export interface AudioPlatform {
  readonly mediaDevices: Pick<
    MediaDevices,
    'getUserMedia' | 'enumerateDevices' | 'addEventListener' | 'removeEventListener'
  >;
  /** For sound that is heard. */
  createOutputContext(): AudioContext;
  /** For sound that is only listened to, at the microphone's own rate unless another is given. */
  createListeningContext(sampleRate?: number): AudioContext;
  createWorkletNode(context: AudioContext, name: string, options?: AudioWorkletNodeOptions): AudioWorkletNode;
  createRecorder(stream: MediaStream): MediaRecorder;
  createStream(tracks: MediaStreamTrack[]): MediaStream;
}

/**
 * Runs without a loudspeaker: opening one can swallow the first half second, or hang while it is wedged. In longer
 * steps than for sound that is heard, which takes half the work.
 */
const WITHOUT_OUTPUT = { sinkId: { type: 'none' }, latencyHint: 'playback' } as const;

export const browserAudio: AudioPlatform = {
  get mediaDevices() {
    return navigator.mediaDevices;
  },
  createOutputContext: () => new AudioContext(),
  createListeningContext: (sampleRate) => {
    const options: AudioContextOptions & typeof WITHOUT_OUTPUT = { ...WITHOUT_OUTPUT };
    return new AudioContext(sampleRate ? { ...options, sampleRate } : options);
  },
  createWorkletNode: (context, name, options) => new AudioWorkletNode(context, name, options),
  createRecorder: (stream) => new MediaRecorder(stream),
  createStream: (tracks) => new MediaStream(tracks),
};

/** A window's first audio context takes about 100 ms, during which nothing else runs. */
export async function wakeAudioEngine(
  platform: Pick<AudioPlatform, 'createListeningContext'>,
): Promise<void> {
  try {
    await platform.createListeningContext().close();
  } catch {
    // the first recording meets the same failure and reports it
  }
}

/** Never waited for: a resume can hang. */
export function resumeInBackground(context: AudioContext): void {
  if (context.state === 'suspended') context.resume().catch(() => undefined);
}

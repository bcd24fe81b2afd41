/** What the window's runtime offers for sound. Tests pass their own. */
export interface AudioPlatform {
  readonly mediaDevices: Pick<
    MediaDevices,
    'getUserMedia' | 'enumerateDevices' | 'addEventListener' | 'removeEventListener'
  >;
  createAudioContext(options?: AudioContextOptions): AudioContext;
  createWorkletNode(context: AudioContext, name: string, options?: AudioWorkletNodeOptions): AudioWorkletNode;
  createRecorder(stream: MediaStream): MediaRecorder;
  createStream(tracks: MediaStreamTrack[]): MediaStream;
}

export const browserAudio: AudioPlatform = {
  get mediaDevices() {
    return navigator.mediaDevices;
  },
  createAudioContext: (options) => new AudioContext(options),
  createWorkletNode: (context, name, options) => new AudioWorkletNode(context, name, options),
  createRecorder: (stream) => new MediaRecorder(stream),
  createStream: (tracks) => new MediaStream(tracks),
};

/** Never waited for: a resume can hang while the output device is wedged. */
export function resumeInBackground(context: AudioContext): void {
  if (context.state === 'suspended') context.resume().catch(() => undefined);
}

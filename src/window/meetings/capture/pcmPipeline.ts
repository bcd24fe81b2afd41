import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { MEETING_STREAM_SAMPLE_RATE } from '../../../shared/speech/audioUtils.ts';
import { closeWorkletContext, PCM_PROCESSOR, PcmWorklet } from '../../recording/audio/pcmWorklet.ts';
import { stopTracks } from '../../recording/microphone/mediaTracks.ts';

/** Cuts one stream into frames of 16-bit samples. The stream is its own from the moment it is handed in. */
export interface PcmPipeline {
  readonly analyser: AnalyserNode;
  /** Goes on with another stream and ends the one before. */
  replaceStream(stream: MediaStream): void;
  /** The unfinished frame is handed on first. Never fails. */
  close(): Promise<void>;
}

export type OpenPcmPipeline = (
  stream: MediaStream,
  onFrame: (frame: Uint8Array) => void,
) => Promise<PcmPipeline>;

/** 100 ms. Each frame wakes three processes, which costs more than all that is done with its samples. */
const FRAME_SAMPLES = MEETING_STREAM_SAMPLE_RATE / 10;
const LAST_FRAME_WAIT_MS = 50;
/** Seconds. A busy machine is late for shorter buffers and skips them: the track then falls behind the others' sound. */
const BUFFERED = 0.1;

const worklet = new PcmWorklet();
const ignore = () => undefined;

export const prewarmMeetingPcmWorklet = (): void => void worklet.getWorkletBlobUrl();

async function prepare(context: AudioContext & { setSinkId?(sink: { type: 'none' }): Promise<void> }) {
  // Tied to an output device, the context would stand still whenever that goes away.
  await context.setSinkId?.({ type: 'none' }).catch(ignore);
  if (context.state === 'suspended') await context.resume();
  await context.audioWorklet.addModule(worklet.getWorkletBlobUrl());
}

function buildGraph(
  context: AudioContext,
  first: MediaStream,
  onFrame: (frame: Uint8Array) => void,
): PcmPipeline {
  const cutter = new AudioWorkletNode(context, PCM_PROCESSOR, {
    processorOptions: { frameSamples: FRAME_SAMPLES },
  });
  const analyser = new AnalyserNode(context, { fftSize: 256, smoothingTimeConstant: 0.4 });
  // Only what leads to the output is computed.
  const silence = new GainNode(context, { gain: 0 });
  for (const node of [cutter, analyser]) node.connect(silence);
  silence.connect(context.destination);
  const flushed = new Promise<void>((resolve) => {
    cutter.port.onmessage = ({ data }) =>
      data instanceof ArrayBuffer ? onFrame(new Uint8Array(data)) : resolve();
  });
  const listenTo = (stream: MediaStream) => {
    const source = context.createMediaStreamSource(stream);
    for (const node of [cutter, analyser]) source.connect(node);
    return () => {
      source.disconnect();
      stopTracks(stream);
    };
  };
  let releaseStream = listenTo(first);
  return {
    analyser,
    replaceStream(stream) {
      const releasePrevious = releaseStream;
      releaseStream = listenTo(stream);
      releasePrevious();
    },
    async close() {
      cutter.port.postMessage('stop');
      await answerWithin(flushed, LAST_FRAME_WAIT_MS, undefined);
      cutter.port.onmessage = null;
      releaseStream();
      void closeWorkletContext(context, cutter);
    },
  };
}

export const openPcmPipeline: OpenPcmPipeline = async (stream, onFrame) => {
  let context: AudioContext | undefined;
  try {
    context = new AudioContext({ sampleRate: MEETING_STREAM_SAMPLE_RATE, latencyHint: BUFFERED });
    await prepare(context);
    return buildGraph(context, stream, onFrame);
  } catch (error) {
    stopTracks(stream);
    void context?.close().catch(ignore);
    throw error;
  }
};

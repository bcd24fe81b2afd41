// Transcribes audio as it comes. Frames hold nothing but samples; "Done" ends them, and "Done!" the results. Who connects
// with the header "Segments: one" gets all of it as one, else a new one begins after a pause or a long time.
import { setImmediate as letOthersRun } from 'node:timers/promises';
import type { WebSocket } from 'ws';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { loadSherpa, type OnlineRecognizer } from './addon.ts';
import { SAMPLE_RATE } from './recogniserOptions.ts';
import { failClient, serveSpeech, toSamples } from './serveSpeech.ts';

const ENDPOINT_RULES = {
  enableEndpoint: true,
  rule1MinTrailingSilence: 2.4,
  rule2MinTrailingSilence: 1.2,
  rule3MinUtteranceLength: 20,
};

function hearStream(
  client: WebSocket,
  recogniser: OnlineRecognizer,
  { endTailPadding, isOneSegment }: { endTailPadding: number; isOneSegment: boolean },
): void {
  const stream = recogniser.createStream();
  const queue = new SerialQueue();
  let isOver = false;

  const tell = (isFinal: boolean) =>
    client.send(JSON.stringify({ ...recogniser.getResult(stream), is_final: isFinal }));
  const decode = async (samples: Float32Array, isLast: boolean) => {
    if (samples.length > 0) stream.acceptWaveform({ sampleRate: SAMPLE_RATE, samples });
    if (isLast) stream.inputFinished();
    while (client.readyState === client.OPEN && recogniser.isReady(stream)) {
      recogniser.decode(stream);
      const isEndpoint = !isOneSegment && recogniser.isEndpoint(stream);
      tell(isEndpoint);
      if (isEndpoint) recogniser.reset(stream);
      await letOthersRun();
    }
    if (!isLast) return;
    tell(true);
    client.send('Done!');
  };

  client.on('message', (frame: Buffer, isBinary) => {
    if (isOver) return;
    isOver = !isBinary;
    const samples = isBinary ? toSamples(frame) : new Float32Array(Math.round(endTailPadding * SAMPLE_RATE));
    queue.run(() => decode(samples, !isBinary)).catch((failure) => failClient(client, failure));
  });
}

serveSpeech(({ config, endTailPadding }) => {
  const recogniser = new (loadSherpa().OnlineRecognizer)({ ...config, ...ENDPOINT_RULES });
  return (client, { headers }) =>
    hearStream(client, recogniser, { endTailPadding, isOneSegment: headers.segments === 'one' });
});

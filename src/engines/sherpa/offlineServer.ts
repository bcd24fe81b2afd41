// Transcribes whole clips. A frame holds the sample rate, the number of bytes that follow, and the samples.
import { loadSherpa, type Waveform } from './addon.ts';
import { failClient, serveSpeech, toSamples } from './serveSpeech.ts';

const HEADER_BYTES = 8;

function parseClip(frame: Buffer): Waveform {
  const sampleRate = frame.readInt32LE(0);
  if (sampleRate <= 0 || frame.readInt32LE(4) !== frame.length - HEADER_BYTES) {
    throw new Error('The frame is not as its header says');
  }
  return { sampleRate, samples: toSamples(frame.subarray(HEADER_BYTES)) };
}

serveSpeech(({ config }) => {
  const recogniser = new (loadSherpa().OfflineRecognizer)(config);
  const recognise = async (clip: Waveform) => {
    if (clip.samples.length === 0) return { text: '', tokens: [], timestamps: [] };
    const stream = recogniser.createStream();
    stream.acceptWaveform(clip);
    return recogniser.decodeAsync(stream);
  };
  return (client) =>
    client.on('message', async (frame: Buffer, isBinary) => {
      if (!isBinary) return client.close();
      try {
        client.send(JSON.stringify(await recognise(parseClip(frame))));
      } catch (failure) {
        failClient(client, failure);
      }
    });
});

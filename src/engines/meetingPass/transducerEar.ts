import type { Ear } from '../../shared/meetings/words/hearTrack.ts';
import { sherpaTokensToWords } from '../../shared/meetings/words/tokensToWords.ts';
import { toFloats } from '../../shared/speech/planChunks.ts';
import { loadSherpa, type Recognition } from '../sherpa/addon.ts';
import { parseServerOptions, SAMPLE_RATE, type ServerOptions } from '../sherpa/recogniserOptions.ts';

type Recognise = (samples: Float32Array) => Recognition | Promise<Recognition>;

const NO_ENDPOINTS = {
  enableEndpoint: false,
  rule1MinTrailingSilence: 2.4,
  rule2MinTrailingSilence: 1.2,
  rule3MinUtteranceLength: 60,
};

/** Takes the model as the speech servers' command line names it. A transducer reports each word late by itself. */
export function transducerEar(args: string[], isStreaming: boolean): Ear {
  const recognise = (isStreaming ? streaming : wholeClips)(parseServerOptions(args));
  return {
    missingLagSeconds: 0,
    hear: async (samples) => sherpaTokensToWords(await recognise(toFloats(samples))),
    close: () => undefined,
  };
}

function wholeClips({ config }: ServerOptions): Recognise {
  const recogniser = new (loadSherpa().OfflineRecognizer)(config);
  return (samples) => {
    const stream = recogniser.createStream();
    stream.acceptWaveform({ sampleRate: SAMPLE_RATE, samples });
    return recogniser.decodeAsync(stream);
  };
}

function streaming({ config, endTailPadding }: ServerOptions): Recognise {
  const recogniser = new (loadSherpa().OnlineRecognizer)({ ...config, ...NO_ENDPOINTS });
  const silence = new Float32Array(Math.round(endTailPadding * SAMPLE_RATE));
  return (speech) => {
    const stream = recogniser.createStream();
    for (const samples of [speech, silence]) stream.acceptWaveform({ sampleRate: SAMPLE_RATE, samples });
    stream.inputFinished();
    while (recogniser.isReady(stream)) recogniser.decode(stream);
    return recogniser.getResult(stream);
  };
}

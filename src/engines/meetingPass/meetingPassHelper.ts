// The built-in engine and diarizer of the pass after a meeting, with the models that the service names:
//   transcribe --input <wav> [--language <code>] <a speech model>   prints {"words": […]}
//   --input <wav> [--num-speakers <n>] <the two speaker models>     prints {"segments": […]}
import { readFile } from 'node:fs/promises';
import { setPriority } from 'node:os';
import { parseArgs } from 'node:util';
import { attempt } from '../../shared/attempt.ts';
import { toFloats } from '../../shared/meetings/words/planChunks.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { wavToInt16Samples } from '../../shared/speech/wav.ts';
import { loadSherpa } from '../sherpa/addon.ts';
import { hearTrack } from './hearTrack.ts';
import { transducerEar } from './transducerEar.ts';
import { whisperEar } from './whisperEar.ts';

/** A dictation goes first. */
const NICENESS = 5;

const args = process.argv.slice(2);
const text = { type: 'string' } as const;
const { values } = parseArgs({
  args,
  strict: false,
  options: { input: text, language: text, 'num-speakers': text },
});
const option = (name: string) => String(values[name] ?? '');

function transcribe(samples: Int16Array) {
  const openEar = () =>
    option('whisper-server')
      ? whisperEar(option('whisper-server'), {
          modelFile: option('whisper-model'),
          preset: option('dtw'),
          threads: Number(option('num-threads')),
          language: option('language') || null,
        })
      : transducerEar(args, 'streaming' in values);
  return hearTrack(samples, openEar);
}

function diarize(samples: Int16Array) {
  const numThreads = Number(option('num-threads'));
  const diarizer = new (loadSherpa().OfflineSpeakerDiarization)({
    segmentation: { pyannote: { model: option('segmentation-model') }, numThreads },
    embedding: { model: option('embedding-model'), numThreads },
    clustering: { numClusters: Number(option('num-speakers') || -1), threshold: Number(option('threshold')) },
    minDurationOn: 0.2,
    minDurationOff: 0.5,
  });
  const turns = samples.length === 0 ? [] : diarizer.process(toFloats(samples));
  turns.sort((first, second) => first.start - second.start);
  const inOrder = [...new Set(turns.map(({ speaker }) => speaker))];
  return turns.map(({ start, end, speaker }) => ({
    start,
    end,
    speaker: `speaker_${inOrder.indexOf(speaker)}`,
  }));
}

try {
  attempt(() => setPriority(NICENESS), undefined);
  const samples = wavToInt16Samples(await readFile(option('input')));
  const answer =
    args[0] === 'transcribe' ? { words: await transcribe(samples) } : { segments: diarize(samples) };
  console.log(JSON.stringify(answer));
} catch (failure) {
  console.error(messageOf(failure));
  process.exitCode = 1;
}

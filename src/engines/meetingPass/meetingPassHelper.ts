// The built-in engine and diarizer of the pass after a meeting, with the models that the service names:
//   transcribe --input <wav> [--language <code>] [--known <pieces>] <a speech model>
//       prints {"heard": 0.2, "piece": {…}} after each piece that isn't known, then {"words": […]}
//   --input <wav> [--num-speakers <n>] <the two speaker models>     prints {"segments": […]}
import { readFile } from 'node:fs/promises';
import { setPriority } from 'node:os';
import { parseArgs } from 'node:util';
import { attempt } from '../../shared/attempt.ts';
import { PASS_NICENESS } from '../../shared/meetings/passPriority.ts';
import { hearTrack } from '../../shared/meetings/words/hearTrack.ts';
import { loudnessFrames } from '../../shared/meetings/words/loudness.ts';
import { SAMPLE_RATE } from '../../shared/meetings/words/timedWords.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { wavToInt16Samples } from '../../shared/speech/wav.ts';
import { diarizeWav } from '../diarize/diarizeWav.ts';
import { transducerEar } from './transducerEar.ts';
import { whisperEar } from './whisperEar.ts';

const args = process.argv.slice(2);
const text = { type: 'string' } as const;
const { values } = parseArgs({
  args,
  strict: false,
  options: { input: text, language: text, known: text, 'num-speakers': text },
});
const option = (name: string) => String(values[name] ?? '');

async function transcribe() {
  const openEar = () =>
    option('whisper-server')
      ? whisperEar(option('whisper-server'), {
          modelFile: option('whisper-model'),
          preset: option('dtw'),
          threads: Number(option('num-threads')),
          language: option('language') || null,
        })
      : transducerEar(args, 'streaming' in values);
  const samples = wavToInt16Samples(await readFile(option('input')));
  const track = { samples, levels: loudnessFrames(samples, SAMPLE_RATE) };
  return hearTrack(track, openEar, {
    known: option('known') ? JSON.parse(await readFile(option('known'), 'utf8')) : [],
    onHeard: (heard, piece) => console.log(JSON.stringify({ heard, piece })),
  });
}

const diarize = () =>
  diarizeWav(option('input'), {
    segmentationModel: option('segmentation-model'),
    embeddingModel: option('embedding-model'),
    numSpeakers: Number(option('num-speakers')),
  });

try {
  attempt(() => setPriority(PASS_NICENESS), undefined);
  const answer = args[0] === 'transcribe' ? { words: await transcribe() } : { segments: await diarize() };
  console.log(JSON.stringify(answer));
} catch (failure) {
  console.error(messageOf(failure));
  process.exitCode = 1;
}

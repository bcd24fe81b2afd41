// Prints who speaks when in a WAV file, one turn a line: "0.318 -- 6.865 speaker_0".
import { parseArgs } from 'node:util';
import { messageOf } from '../../shared/messageOf.ts';
import { diarizeWav } from './diarizeWav.ts';

const USAGE = 'Usage: --segmentation.pyannote-model=FILE --embedding.model=FILE [options] FILE.wav';

async function run(): Promise<string> {
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: {
      'segmentation.pyannote-model': { type: 'string' },
      'embedding.model': { type: 'string' },
      'clustering.num-clusters': { type: 'string' },
      'clustering.cluster-threshold': { type: 'string' },
      'min-duration-on': { type: 'string' },
      'min-duration-off': { type: 'string' },
    },
  });
  const { 'segmentation.pyannote-model': segmentationModel, 'embedding.model': embeddingModel } = values;
  const [wavPath] = positionals;
  if (!segmentationModel || !embeddingModel || !wavPath) throw new Error(USAGE);
  const number = (name: keyof typeof values) =>
    values[name] === undefined ? undefined : Number(values[name]);
  const turns = await diarizeWav(wavPath, {
    segmentationModel,
    embeddingModel,
    numSpeakers: number('clustering.num-clusters'),
    threshold: number('clustering.cluster-threshold'),
    minDurationOn: number('min-duration-on'),
    minDurationOff: number('min-duration-off'),
  });
  return turns
    .map(({ start, end, speaker }) => `${start.toFixed(3)} -- ${end.toFixed(3)} ${speaker}\n`)
    .join('');
}

try {
  process.stdout.write(await run());
} catch (error) {
  console.error(messageOf(error));
  process.exitCode = 1;
}

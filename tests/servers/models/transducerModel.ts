// A speech model of a few kilobytes that the real library loads as it loads Parakeet and Nemotron. It hears the same
// sentence in every recording: a word is said when the decoder has it next and the encoder lets it through.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { constant, INT32, INT64, input, onnxFile, output, step, table } from './onnxFile.ts';

/** Of 80 ms each. */
const FRAMES_PER_WORD = 5;
/**
 * States that the online encoder takes in and hands back unchanged.
 */
const CACHES = ['cache_last_channel', 'cache_last_time'];

/**
 * `vocab_size` leaves out the blank, while the `size` of the networks below is one more because it
 * counts it.
 */
const factsOf = (words: number) => ({
  model_type: 'EncDecRNNTBPEModel',
  vocab_size: words,
  feat_dim: 80,
  subsampling_factor: 8,
  normalize_type: 'per_feature',
  pred_rnn_layers: 1,
  pred_hidden: 1,
});

/**
 * No step reads `audio_signal` or `length`. The output is a fixed table with a row for each token
 * and a column for each frame, the same for every recording, and `Unsqueeze` puts the batch
 * dimension in front of it.
 */
function encoderGraph(
  size: number,
  frames: number,
  letsThrough: (word: number, frame: number) => boolean,
): Buffer[] {
  return [
    input('audio_signal', ['N', 80, 'T']),
    input('length', ['N'], INT64),
    output('outputs', [1, size, frames]),
    output('encoded_lengths', [1], INT64),
    table('heard', size, frames, (word, frame) => Number(letsThrough(word, frame))),
    constant('first', [1], [0], INT64),
    constant('frames', [1], [frames], INT64),
    step('Unsqueeze', ['heard', 'first'], 'outputs'),
    step('Identity', ['frames'], 'encoded_lengths'),
  ];
}

/**
 * Word 0 passes at frame 0 only, word 1 at frame 5, word 2 at frame 10. The blank's row stays
 * zero, as its frame would lie just past the last one.
 */
const offlineEncoder = (words: number) =>
  onnxFile(
    factsOf(words),
    encoderGraph(words + 1, words * FRAMES_PER_WORD, (word, frame) => frame === word * FRAMES_PER_WORD),
  );

function onlineEncoder(words: number): Buffer {
  // Six facts, from `cache_last_channel_dim1` to `cache_last_time_dim3`, all 1. They have to agree
  // with the shapes given to `passedOn` below.
  const sizes = CACHES.flatMap((cache) => [1, 2, 3].map((axis) => [`${cache}_dim${axis}`, 1]));
  const facts = {
    ...factsOf(words),
    normalize_type: '',
    window_size: 65,
    chunk_shift: 56,
    ...Object.fromEntries(sizes),
  };
  // Seven frames are `chunk_shift` divided by `subsampling_factor`, 56 / 8. Every word passes at
  // each of them, so the order comes from the decoder alone.
  return onnxFile(facts, [
    ...encoderGraph(words + 1, 7, (word) => word < words),
    ...CACHES.flatMap((cache) => passedOn(cache, ['N', 1, 1, 1])),
    ...passedOn('cache_last_channel_len', ['N'], INT64),
  ]);
}

/**
 * A state that leaves the network as it came, under the name with `_next`.
 */
const passedOn = (name: string, dimensions: Array<number | string>, type?: number) => [
  input(name, dimensions, type),
  output(`${name}_next`, dimensions, type),
  step('Identity', [name], `${name}_next`),
];

/** The last token is the blank, with which a sentence begins. */
const decoder = (size: number) =>
  onnxFile({}, [
    input('targets', ['N', 1], INT32),
    output('outputs', ['N', size, 1]),
    ...passedOn('target_length', ['N'], INT32),
    ...['hidden', 'cell'].flatMap((state) => passedOn(state, [1, 'N', 1])),
    table('successors', size, size, (last, next) => Number(next === (last + 1) % size)),
    step('Gather', ['successors', 'targets'], 'next'),
    step('Transpose', ['next'], 'outputs', { perm: [0, 2, 1] }),
  ]);

/**
 * Adds up both votes. A word that the encoder lets through and the decoder has next scores 2 and
 * beats the blank's 1.5; with only one of the votes it scores 1 and the blank wins. After the last
 * word the decoder votes for the blank too, so nothing more is said.
 */
const joiner = (size: number) =>
  onnxFile({}, [
    input('encoder_outputs', ['N', size, 1]),
    input('decoder_outputs', ['N', size, 1]),
    output('outputs', ['N', 1, 1, size]),
    table('blank', size, 1, (token) => (token === size - 1 ? 1.5 : 0)),
    constant('shape', [4], [-1, 1, 1, size], INT64),
    step('Sum', ['encoder_outputs', 'decoder_outputs', 'blank'], 'scores'),
    step('Reshape', ['scores', 'shape'], 'outputs'),
  ]);

/** No word may come twice. Offline, a word begins every 0.4 seconds. */
export function writeTransducerModel(
  folder: string,
  sentence: string,
  runtime: 'offline' | 'online' = 'offline',
): void {
  const words = sentence.split(' ');
  // Ids follow the order of the words, and `<blk>` must come last, since the decoder and the
  // joiner take token `size - 1` for the blank. Three words have the ids 0 to 2, and the blank has
  // 3.
  const files = {
    'encoder.int8.onnx': (runtime === 'online' ? onlineEncoder : offlineEncoder)(words.length),
    'decoder.int8.onnx': decoder(words.length + 1),
    'joiner.int8.onnx': joiner(words.length + 1),
    'tokens.txt': [...words.map((word) => `▁${word}`), '<blk>']
      .map((token, id) => `${token} ${id}\n`)
      .join(''),
  };
  mkdirSync(folder, { recursive: true });
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
}

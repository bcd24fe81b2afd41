import { writeFileSync } from 'node:fs';

/**
 * A whisper model of eight megabytes that hears the same sentence in every recording. The real speech server loads
 * it, so tests run that server without a model of their own.
 *
 * Every token in use has a dimension of its own. The only layer with weights in it turns the dimension of the last
 * token into that of the next, so the decoder walks along the sentence whatever the encoder says.
 * With `timesWords` it has the layers and heads in which the server's preset "tiny" looks for the times of words.
 */
export function makeWhisperModel(sentence: string, { timesWords = false } = {}): Buffer {
  const decoder = timesWords ? { layers: 4, heads: 8 } : { layers: 1, heads: 1 };
  const words = sentence.trim().split(/\s+/);
  if (words.length > WIDTH - RESERVED_DIMENSIONS) throw new Error('The sentence is too long for this model');
  const model = new ModelFile();
  writeHeader(model, decoder);
  writeVocabulary(model, words);
  writeEncoder(model);
  writeDecoder(model, successions(words.length), decoder.layers);
  return Buffer.concat(model.pieces);
}

const WIDTH = 64;
const VOCABULARY = 51_865;
const PLAIN_TOKENS = 50_257;
const AUDIO_CONTEXT = 1500;
const TEXT_CONTEXT = 448;
const MELS = 80;
const FFT_BINS = 201;
/** Told from the number of layers; four make it a "tiny" one. */
const AUDIO_LAYERS = 4;

const RESERVED_DIMENSIONS = 9;
const FIRST_WORD = 300;
const TOKEN = {
  end: 50_257,
  start: 50_258,
  english: 50_259,
  translate: 50_358,
  transcribe: 50_359,
  noTimestamps: 50_363,
  firstTime: 50_364,
  lastTime: 50_364 + 1500,
} as const;

interface Succession {
  from: number;
  to: number;
  /** The strongest wins, a weaker one only where the server forbids that token. */
  strength: number;
}

function successions(words: number): Succession[] {
  const lastWord = FIRST_WORD + words - 1;
  const likely: Array<[number, number]> = [
    [TOKEN.start, TOKEN.english],
    [TOKEN.transcribe, TOKEN.firstTime],
    [TOKEN.translate, TOKEN.firstTime],
    [TOKEN.noTimestamps, FIRST_WORD],
    [TOKEN.firstTime, FIRST_WORD],
    ...Array.from({ length: words - 1 }, (_, i): [number, number] => [FIRST_WORD + i, FIRST_WORD + i + 1]),
    [lastWord, TOKEN.lastTime],
    [TOKEN.lastTime, TOKEN.end],
    [TOKEN.end, TOKEN.end],
  ];
  // Without timestamps these take over.
  const unlikely: Array<[number, number]> = [
    [TOKEN.transcribe, FIRST_WORD],
    [TOKEN.translate, FIRST_WORD],
    [lastWord, TOKEN.end],
  ];
  return [
    ...likely.map(([from, to]) => ({ from, to, strength: 8 })),
    ...unlikely.map(([from, to]) => ({ from, to, strength: 4 })),
  ];
}

function writeHeader(model: ModelFile, { layers, heads }: { layers: number; heads: number }): void {
  const magic = 0x67676d6c;
  const halfPrecision = 1;
  model.integers(
    magic,
    VOCABULARY,
    AUDIO_CONTEXT,
    WIDTH,
    1,
    AUDIO_LAYERS,
    TEXT_CONTEXT,
    WIDTH,
    heads,
    layers,
    MELS,
  );
  model.integers(halfPrecision, MELS, FFT_BINS);
  model.bytes(new Float32Array(MELS * FFT_BINS).fill(1 / FFT_BINS));
}

function writeVocabulary(model: ModelFile, words: readonly string[]): void {
  model.integers(PLAIN_TOKENS, 0);
  for (let token = 1; token < PLAIN_TOKENS; token++) {
    const word = words[token - FIRST_WORD];
    const text = Buffer.from(token < 256 ? [token] : Buffer.from(word ? ` ${word}` : `[u${token}]`));
    model.integers(text.length);
    model.bytes(text);
  }
}

function writeEncoder(model: ModelFile): void {
  model.tensor('encoder.positional_embedding', [WIDTH, AUDIO_CONTEXT]);
  model.matrix('encoder.conv1.weight', [3, MELS, WIDTH]);
  model.tensor('encoder.conv1.bias', [1, WIDTH]);
  model.matrix('encoder.conv2.weight', [3, WIDTH, WIDTH]);
  model.tensor('encoder.conv2.bias', [1, WIDTH]);
  model.tensor('encoder.ln_post.weight', [WIDTH]);
  model.tensor('encoder.ln_post.bias', [WIDTH]);
  for (let layer = 0; layer < AUDIO_LAYERS; layer++) {
    writeFeedForward(model, `encoder.blocks.${layer}`);
    writeAttention(model, `encoder.blocks.${layer}`, 'attn');
  }
}

function writeDecoder(model: ModelFile, rules: readonly Succession[], layers: number): void {
  const tokens = [...new Set(rules.flatMap(({ from, to }) => [from, to]))];
  const dimensionOf = (token: number) => tokens.indexOf(token);
  model.tensor('decoder.positional_embedding', [WIDTH, TEXT_CONTEXT]);
  model.matrix('decoder.token_embedding.weight', [WIDTH, VOCABULARY], (set) => {
    for (const token of tokens) set(token * WIDTH + dimensionOf(token), 1);
  });
  model.tensor('decoder.ln.weight', [WIDTH], 4);
  model.tensor('decoder.ln.bias', [WIDTH]);
  writeFeedForward(model, 'decoder.blocks.0', (set) => {
    for (const { from, to, strength } of rules) {
      set(dimensionOf(to) * 4 * WIDTH + dimensionOf(from), strength);
    }
  });
  for (let layer = 0; layer < layers; layer++) {
    if (layer > 0) writeFeedForward(model, `decoder.blocks.${layer}`);
    writeAttention(model, `decoder.blocks.${layer}`, 'attn');
    writeAttention(model, `decoder.blocks.${layer}`, 'cross_attn');
  }
}

function writeFeedForward(model: ModelFile, block: string, weights?: Weights): void {
  const identity: Weights = (set) => {
    for (let i = 0; i < WIDTH; i++) set(i * WIDTH + i, 1);
  };
  model.tensor(`${block}.mlp_ln.weight`, [WIDTH], weights && 1);
  model.tensor(`${block}.mlp_ln.bias`, [WIDTH]);
  model.matrix(`${block}.mlp.0.weight`, [WIDTH, 4 * WIDTH], weights && identity);
  // Lets only the one strong dimension through.
  model.tensor(`${block}.mlp.0.bias`, [4 * WIDTH], weights && -3);
  model.matrix(`${block}.mlp.2.weight`, [4 * WIDTH, WIDTH], weights);
  model.tensor(`${block}.mlp.2.bias`, [WIDTH]);
}

function writeAttention(model: ModelFile, block: string, name: string): void {
  model.tensor(`${block}.${name}_ln.weight`, [WIDTH]);
  model.tensor(`${block}.${name}_ln.bias`, [WIDTH]);
  for (const part of ['query', 'key', 'value', 'out']) {
    model.matrix(`${block}.${name}.${part}.weight`, [WIDTH, WIDTH]);
    if (part !== 'key') model.tensor(`${block}.${name}.${part}.bias`, [WIDTH]);
  }
}

type Weights = (set: (index: number, value: number) => void) => void;

class ModelFile {
  readonly pieces: Uint8Array[] = [];

  integers(...values: number[]): void {
    this.bytes(Int32Array.from(values));
  }

  bytes(data: Uint8Array | Int32Array | Uint16Array | Float32Array): void {
    this.pieces.push(new Uint8Array(data.buffer, data.byteOffset, data.byteLength));
  }

  /** Single precision, one value throughout. */
  tensor(name: string, shape: number[], value = 0): void {
    this.#describe(name, shape, 0);
    this.bytes(new Float32Array(sizeOf(shape)).fill(value));
  }

  /** Half precision, zero where `weights` sets nothing. */
  matrix(name: string, shape: number[], weights?: Weights): void {
    const data = new Uint16Array(sizeOf(shape));
    weights?.((index, value) => {
      data[index] = halfPrecisionOf(value);
    });
    this.#describe(name, shape, 1);
    this.bytes(data);
  }

  #describe(name: string, shape: number[], type: 0 | 1): void {
    this.integers(shape.length, name.length, type, ...shape);
    this.bytes(Buffer.from(name));
  }
}

const sizeOf = (shape: readonly number[]) => shape.reduce((product, side) => product * side, 1);

/** Exact for the small whole numbers used here. */
function halfPrecisionOf(value: number): number {
  const exponent = Math.floor(Math.log2(value));
  return ((exponent + 15) << 10) | ((value / 2 ** exponent - 1) * 1024);
}

if (import.meta.filename === process.argv[1]) {
  const [, , file, sentence] = process.argv;
  if (!file || !sentence) throw new Error('Usage: makeWhisperModel.ts <file> <sentence>');
  writeFileSync(file, makeWhisperModel(sentence));
}

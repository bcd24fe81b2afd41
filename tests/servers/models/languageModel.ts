// A language model that the real server loads, and that gives the same answer to everything. Each word of the answer
// has a dimension of its own, and the output layer turns that of the last word into the next word.

const TYPE = { uint32: 4, int32: 5, float: 6, bool: 7, text: 8, list: 9 };
/**
 * Kinds of token, as `tokenizer.ggml.token_type` lists them.
 */
const KIND = { word: 1, unknown: 2, control: 3, byte: 6 };
/**
 * The place of `</s>` in `vocabularyOf`; the two must move together.
 */
const END = 2;
const HEAD_WIDTH = 64;
const HIDDEN_WIDTH = 32;
/**
 * The tensors' values begin at multiples of this many bytes, in `ggufFile` and in `tensor` alike.
 */
const ALIGNMENT = 32;
/** A smaller file does not count as a model. */
const LEAST_SIZE = 1_100_000;
const TEMPLATE =
  "{% for m in messages %}<|{{ m['role'] }}|>{{ m['content'] }}{% endfor %}{% if add_generation_prompt %}<|assistant|>{% endif %}";

const uint32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer);
const uint64 = (value: number) => Buffer.from(BigUint64Array.of(BigInt(value)).buffer);
const float = (value: number) => Buffer.from(Float32Array.of(value).buffer);
/**
 * The length counts bytes, not characters: `▁` alone takes three.
 */
const text = (value: string) => Buffer.concat([uint64(Buffer.byteLength(value)), Buffer.from(value)]);
/**
 * Given a greater total length, `Buffer.concat` fills the rest with zeros. 70 bytes become 96, and
 * 64 stay 64.
 */
const aligned = (bytes: Buffer) => Buffer.concat([bytes], Math.ceil(bytes.length / ALIGNMENT) * ALIGNMENT);
const typed = (type: number, ...parts: Buffer[]) => Buffer.concat([uint32(type), ...parts]);
const list = (type: number, items: Buffer[]) =>
  typed(TYPE.list, uint32(type), uint64(items.length), Buffer.concat(items));

/** Whole numbers, texts, lists of whole numbers, and values that are written already with their type. */
export type GgufFacts = Record<string, number | string | number[] | Buffer>;

/**
 * A plain number always becomes a uint32 and a list always int32. A float, a truth value or a list
 * of texts has to come as a buffer that `typed` or `list` has made.
 */
function ggufValue(value: GgufFacts[string]): Buffer {
  if (typeof value === 'number') return typed(TYPE.uint32, uint32(value));
  if (typeof value === 'string') return typed(TYPE.text, text(value));
  return Array.isArray(value) ? list(TYPE.int32, value.map(uint32)) : value;
}

interface Tensor {
  /**
   * `dimensions` names the length of a row first and the number of rows second. `values` must
   * already fill a multiple of `ALIGNMENT`, since `ggufFile` joins the tensors without any gap.
   */
  name: string;
  dimensions: number[];
  values: Buffer;
}

export function ggufFile(facts: GgufFacts, tensors: readonly Tensor[] = []): Buffer {
  const entries = Object.entries(facts).flatMap(([key, value]) => [text(key), ggufValue(value)]);
  // Counts from the end of the aligned header, not from the start of the file. Values of 64 and 32
  // bytes get the offsets 0 and 64.
  let offset = 0;
  const descriptions = tensors.flatMap(({ name, dimensions, values }) => {
    offset += values.length;
    return [
      text(name),
      uint32(dimensions.length),
      ...dimensions.map(uint64),
      uint32(0),
      uint64(offset - values.length),
    ];
  });
  // Each fact has put two buffers into `entries`, its key and its value, hence the half.
  const start = [Buffer.from('GGUF'), uint32(3), uint64(tensors.length), uint64(entries.length / 2)];
  const header = aligned(Buffer.concat([...start, ...entries, ...descriptions]));
  return Buffer.concat([header, ...tensors.map(({ values }) => values)]);
}

/**
 * Fills a tensor row by row from `at`, with zeros if that is left out. With a single dimension
 * there is one row.
 */
function tensor(
  name: string,
  dimensions: number[],
  at: (row: number, column: number) => number = () => 0,
): Tensor {
  const [columns = 1, rows = 1] = dimensions;
  const values = Float32Array.from({ length: rows * columns }, (_, index) =>
    at(Math.floor(index / columns), index % columns),
  );
  return { name: `${name}.weight`, dimensions, values: aligned(Buffer.from(values.buffer)) };
}

/** A piece stands in the vocabulary once, so a word that came before is joined to the one in front of it. */
function piecesOf(answer: string): string[] {
  const pieces: string[] = [];
  for (let piece of answer.match(/\s*\S+/g) ?? []) {
    // Joins until the piece is new. "no no no" first splits into "no", " no" and " no"; the last
    // is joined to the one before it, which leaves "no" and " no no". Put together, the pieces
    // still give the answer.
    while (pieces.includes(piece)) piece = pieces.pop() + piece;
    pieces.push(piece);
  }
  return pieces.map((piece) => piece.replaceAll(' ', '▁'));
}

/**
 * A token's id is its place in this list: 0 for the unknown one, 1 to 5 for the marks, 6 to 261
 * for the bytes, and the words from 262 on. The ids among the facts below rely on this order.
 */
function vocabularyOf(words: readonly string[]): Array<readonly [token: string, kind: number]> {
  const bytes = Array.from(
    { length: 256 },
    (_, byte) => `<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`,
  );
  return [
    ['<unk>', KIND.unknown],
    ...['<s>', '</s>', '<|system|>', '<|user|>', '<|assistant|>'].map(
      (mark) => [mark, KIND.control] as const,
    ),
    ...bytes.map((byte) => [byte, KIND.byte] as const),
    ...words.map((word) => [word, KIND.word] as const),
  ];
}

/** Every byte of a prompt is one token to it. */
export function makeLanguageModel(answer: string, contextLength = 131_072): Buffer {
  const words = piecesOf(answer);
  const vocabulary = vocabularyOf(words);
  const firstWord = vocabulary.length - words.length;
  // Dimension 0 belongs to every token that is not a word of the answer, and each word has one
  // after it. Rounding up to whole heads makes 64 of 62 words and 128 of 63.
  const width = HEAD_WIDTH * Math.ceil((words.length + 2) / HEAD_WIDTH);
  // The blank description alone takes the file past `LEAST_SIZE`, however short the answer is.
  const facts = {
    'general.architecture': 'llama',
    'general.description': ' '.repeat(LEAST_SIZE),
    'llama.context_length': contextLength,
    'llama.embedding_length': width,
    'llama.block_count': 1,
    'llama.feed_forward_length': HIDDEN_WIDTH,
    'llama.attention.head_count': width / HEAD_WIDTH,
    'llama.attention.head_count_kv': width / HEAD_WIDTH,
    'llama.attention.layer_norm_rms_epsilon': typed(TYPE.float, float(1e-5)),
    'llama.rope.dimension_count': HEAD_WIDTH,
    'llama.vocab_size': vocabulary.length,
    'tokenizer.ggml.model': 'llama',
    'tokenizer.ggml.tokens': list(
      TYPE.text,
      vocabulary.map(([token]) => text(token)),
    ),
    'tokenizer.ggml.scores': list(
      TYPE.float,
      vocabulary.map(() => float(-1000)),
    ),
    'tokenizer.ggml.token_type': vocabulary.map(([, kind]) => kind),
    'tokenizer.ggml.unknown_token_id': 0,
    'tokenizer.ggml.bos_token_id': 1,
    'tokenizer.ggml.eos_token_id': END,
    'tokenizer.ggml.add_space_prefix': typed(TYPE.bool, Buffer.of(0)),
    'tokenizer.chat_template': TEMPLATE,
  };
  // With three words, dimension 0 leads to token 262, 1 to 263, 2 to 264, and 3 to the end. An
  // empty answer ends at once, as dimension 0 then leads to the end.
  const successor = (dimension: number) => (dimension === words.length ? END : firstWord + dimension);
  // Attention and feed-forward weights are all zero, so a token's own dimension reaches the output
  // layer unchanged but for scaling. At a width of 64 the normalisation makes 8 of its 1, and the
  // output layer gives the successor about 40 and every other token 0.
  return ggufFile(facts, [
    tensor('token_embd', [width, vocabulary.length], (token, at) =>
      Number(at === Math.max(0, token - firstWord + 1)),
    ),
    tensor('output', [width, vocabulary.length], (token, at) => 5 * Number(token === successor(at))),
    ...['output_norm', 'blk.0.attn_norm', 'blk.0.ffn_norm'].map((name) => tensor(name, [width], () => 1)),
    ...['q', 'k', 'v', 'output'].map((part) => tensor(`blk.0.attn_${part}`, [width, width])),
    ...['gate', 'up'].map((part) => tensor(`blk.0.ffn_${part}`, [width, HIDDEN_WIDTH])),
    tensor('blk.0.ffn_down', [HIDDEN_WIDTH, width]),
  ]);
}

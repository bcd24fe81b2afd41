/*
 * Writes a network and a tokenizer into one folder, both built from the same list of pieces. A
 * piece's place in that list is its id in the tokenizer and its row in the network's table, so the
 * network only has to look rows up. Each meaning has a column of its own.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { TEXT_EMBEDDING_SIZE } from '../../../src/shared/engines/onnxProtocol.ts';
import { INT64, input, onnxFile, output, step, table } from './onnxFile.ts';

/**
 * The order is fixed: `post_processor` below names `[CLS]` as 2 and `[SEP]` as 3.
 */
const MARKS = ['[PAD]', '[UNK]', '[CLS]', '[SEP]'];

const tokenizerOf = (pieces: readonly string[]) => ({
  version: '1.0',
  added_tokens: MARKS.map((content, id) => ({ id, content, special: true })),
  normalizer: { type: 'BertNormalizer', clean_text: true, handle_chinese_chars: true, lowercase: true },
  pre_tokenizer: { type: 'BertPreTokenizer' },
  post_processor: { type: 'BertProcessing', cls: ['[CLS]', 2], sep: ['[SEP]', 3] },
  decoder: { type: 'WordPiece', prefix: '##', cleanup: true },
  model: {
    type: 'WordPiece',
    unk_token: '[UNK]',
    continuing_subword_prefix: '##',
    max_input_chars_per_word: 100,
    vocab: Object.fromEntries(pieces.map((piece, id) => [piece, id])),
  },
});

/**
 * Lays a text embedding model of the real shapes into a folder. The lower-case words of one list mean the same to it,
 * and all other words mean nothing.
 */
export function writeTextModel(folder: string, meanings: ReadonlyArray<readonly string[]>): void {
  const pieces = [...MARKS, ...meanings.flat()];
  // With the meanings `[['cat', 'kitten'], ['car']]`, "kitten" is piece 5 and has its 1 in column
  // 0, and "car" is piece 6 with its 1 in column 1. The marks belong to no list, so their rows
  // stay zero, and so does any word that the tokenizer turns into `[UNK]`.
  const means = (piece: number, meaning: number) =>
    Number(meanings[meaning]?.includes(pieces[piece] ?? '') ?? 0);
  const network = onnxFile({}, [
    ...['input_ids', 'attention_mask', 'token_type_ids'].map((name) => input(name, ['N', 'T'], INT64)),
    output('last_hidden_state', ['N', 'T', TEXT_EMBEDDING_SIZE]),
    table('meanings', pieces.length, TEXT_EMBEDDING_SIZE, means),
    step('Gather', ['meanings', 'input_ids'], 'last_hidden_state'),
  ]);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'model.onnx'), network);
  writeFileSync(join(folder, 'tokenizer.json'), JSON.stringify(tokenizerOf(pieces)));
}

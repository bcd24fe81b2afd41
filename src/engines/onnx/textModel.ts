import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Tokenizer } from '@huggingface/tokenizers';

/** The model was trained on no longer texts. */
const MAX_PIECES = 256;

export type EmbedText = (text: string) => Promise<Float32Array<ArrayBuffer>>;

export async function loadTextModel(folder: string): Promise<EmbedText> {
  const { InferenceSession, Tensor } = (await import('onnxruntime-node')).default;
  const tokenizer = new Tokenizer(JSON.parse(await readFile(join(folder, 'tokenizer.json'), 'utf8')), {});
  const session = await InferenceSession.create(join(folder, 'model.onnx'), { intraOpNumThreads: 2 });
  const row = (values: readonly number[]) =>
    new Tensor('int64', BigInt64Array.from(values, BigInt), [1, values.length]);

  return async (text) => {
    const pieces = cutToLength(tokenizer.encode(text).ids);
    const inputs = {
      input_ids: row(pieces),
      attention_mask: row(pieces.map(() => 1)),
      token_type_ids: row(pieces.map(() => 0)),
    };
    const wanted = Object.entries(inputs).filter(([name]) => session.inputNames.includes(name));
    const outputs = await session.run(Object.fromEntries(wanted));
    const states = outputs[session.outputNames[0] ?? '']?.data;
    if (!(states instanceof Float32Array)) throw new Error('The text model answered no vectors');
    return meanOfRows(states, pieces.length);
  };
}

/** The last piece marks the end of the text, and stays. */
const cutToLength = (pieces: number[]): number[] =>
  pieces.length <= MAX_PIECES ? pieces : [...pieces.slice(0, MAX_PIECES - 1), ...pieces.slice(-1)];

/** One text is run at a time, so nothing is padded and every row counts. */
function meanOfRows(values: Float32Array, rows: number): Float32Array<ArrayBuffer> {
  const mean = new Float32Array(values.length / rows);
  values.forEach((value, at) => {
    const column = at % mean.length;
    mean[column] = (mean[column] ?? 0) + value / rows;
  });
  return mean;
}

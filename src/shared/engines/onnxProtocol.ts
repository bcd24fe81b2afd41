/** What the embedding worker is asked, and what it answers. Buffers hold 32-bit floats. */
export interface OnnxMethods {
  'speaker.load': { payload: { modelPath: string }; result: unknown };
  /** Takes 16 kHz mono samples. Answers no buffer for a clip that is too short. */
  'speaker.extract': { payload: { samplesBuffer: ArrayBuffer }; result: { embeddingBuffer?: ArrayBuffer } };
  /** The folder holds `model.onnx` and `tokenizer.json`. */
  'text.load': { payload: { modelDir: string }; result: unknown };
  'text.embed': { payload: { text: string }; result: { embeddingBuffer: ArrayBuffer } };
}
export type OnnxMethod = keyof OnnxMethods;

export type OnnxRequest =
  | {
      [Method in OnnxMethod]: { id: number; method: Method; payload: OnnxMethods[Method]['payload'] };
    }[OnnxMethod]
  | { id: 0; method: 'shutdown'; payload: Record<string, never> };

export type OnnxAnswer = { id: number; result: unknown } | { id: number; error: { message: string } };

export const TEXT_EMBEDDING_SIZE = 384;

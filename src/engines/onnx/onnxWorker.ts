// Computes voice and text embeddings for the service, which starts it with a message channel.
import { appendFileSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { SerialQueue } from '../../shared/async/serialQueue.ts';
import { attempt } from '../../shared/attempt.ts';
import type { OnnxAnswer, OnnxRequest } from '../../shared/engines/onnxProtocol.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { type EmbedText, loadTextModel } from './textModel.ts';
import { type ExtractVoice, loadVoiceModel } from './voiceModel.ts';

let extractVoice: ExtractVoice | undefined;
let embedText: EmbedText | undefined;

/** Each model's requests are served in the order they came, so a load comes before what follows it. */
const queues = { speaker: new SerialQueue(), text: new SerialQueue() };

async function serve({ method, payload }: OnnxRequest): Promise<unknown> {
  switch (method) {
    case 'speaker.load':
      extractVoice = loadVoiceModel(payload.modelPath);
      return true;
    case 'speaker.extract':
      if (!extractVoice) throw new Error('The voice model is not loaded');
      return { embeddingBuffer: extractVoice(new Float32Array(payload.samplesBuffer))?.buffer };
    case 'text.load':
      embedText = await loadTextModel(payload.modelDir);
      return true;
    case 'text.embed':
      if (!embedText) throw new Error('The text model is not loaded');
      return { embeddingBuffer: (await embedText(payload.text)).buffer };
    default:
      throw new Error(`Unknown method: ${method}`);
  }
}

function log(line: string): void {
  const path = process.env.ORVANE_ONNX_WORKER_LOG;
  if (!path) return;
  attempt(() => {
    mkdirSync(dirname(path), { recursive: true });
    appendFileSync(path, `${new Date().toISOString()} ${line}\n`);
  }, undefined);
}

async function answerTo(request: OnnxRequest): Promise<OnnxAnswer> {
  const { id, method } = request;
  try {
    return {
      id,
      result: await queues[method.startsWith('text.') ? 'text' : 'speaker'].run(() => serve(request)),
    };
  } catch (failure) {
    log(`${method} failed: ${messageOf(failure)}`);
    return { id, error: { message: messageOf(failure) } };
  }
}

process.on('message', async (request: OnnxRequest) => {
  if (request.method === 'shutdown') process.exit(0);
  const answer = await answerTo(request);
  if (process.connected) process.send?.(answer);
});
process.on('disconnect', () => process.exit(0));

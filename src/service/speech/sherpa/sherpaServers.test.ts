import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { installEngines } from '../../../../tests/servers/installEngines.ts';
import { writeTransducerModel } from '../../../../tests/servers/models/transducerModel.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { getModelRuntime } from '../../../shared/speech/parakeetModelInfo.ts';
import { SidecarPidFiles } from '../../core/processes/sidecarPidFiles.ts';
import { OFFLINE, ONLINE } from '../testing/sherpaTestBed.ts';
import { connectTo } from './parakeetConnection.ts';
import { ParakeetWsServer } from './parakeetWsServer.ts';

const SENTENCE = 'send the notes tomorrow';
const folder = mkdtempSync(join(tmpdir(), 'orvane-sherpa-'));
const firstPort = 20_000 + (process.pid % 1200) * 10;
const server = new ParakeetWsServer({
  logger: silentLogger,
  pidFiles: new SidecarPidFiles(folder),
  portRange: [firstPort, firstPort + 9],
});
const audio = Float32Array.from({ length: 32_000 }, (_, at) => Math.sin(at / 9) / 4);

function modelOf(id: string) {
  writeTransducerModel(join(folder, id), SENTENCE, getModelRuntime(id));
  return { id, folder: join(folder, id), language: null };
}

beforeAll(async () => {
  await installEngines(folder, 'sherpa-onnx-ws', 'sherpa-onnx-online-ws');
  vi.stubEnv('ORVANE_RESOURCES', folder);
});
afterAll(async () => {
  await server.stop();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test.each([OFFLINE, 'parakeet-unified-en-0.6b'])(
  'the real library decodes clips side by side with %s',
  async (id) => {
    const model = modelOf(id);
    const clips = await Promise.all(
      [audio, audio, new Float32Array()].map((clip) => server.transcribe(model, clip)),
    );
    expect(clips.map(({ text }) => text)).toEqual([SENTENCE, SENTENCE, '']);
  },
);

test('the server tells the time of each word, outlives a broken frame and refuses web pages and other users', async () => {
  await server.start(modelOf(OFFLINE));
  const port = server.getStatus().port ?? 0;
  const send = async (frame: Buffer, outcome: string) => {
    const client = connectTo(port);
    await once(client, 'open');
    client.send(frame);
    const [answer] = await once(client, outcome);
    client.close();
    return answer;
  };
  expect(await send(Buffer.of(1, 2, 3), 'close')).toBe(1011);
  const frame = Buffer.concat([
    Buffer.from(Int32Array.of(16_000, audio.byteLength).buffer),
    Buffer.from(audio.buffer),
  ]);
  expect(JSON.parse(await send(frame, 'message'))).toMatchObject({ timestamps: [0, 0.4, 0.8, 1.2] });
  const page = connectTo(port, { origin: 'https://example.com' });
  await expect(once(page, 'open')).rejects.toThrow('401');
  await expect(once(new WebSocket(`ws://127.0.0.1:${port}`), 'open')).rejects.toThrow('400');
});

test('the real library decodes a stream while it comes', async () => {
  const updates: string[] = [];
  const stream = await server.createOnlineStream(modelOf(ONLINE), { onUpdate: (text) => updates.push(text) });
  stream.sendFloat32(audio.subarray(0, 12_000));
  await vi.waitFor(() => expect(updates).toEqual([SENTENCE]));
  expect(await stream.finish()).toEqual({ text: SENTENCE, truncated: false });
});

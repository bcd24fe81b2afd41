import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { type IncomingMessage, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { baseLanguage, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { type WhisperResponse, whisperTokensToWords } from '../../../shared/meetings/words/tokensToWords.ts';
import { WHISPER_WORD_FIELDS, whisperWordArgs } from '../../../shared/meetings/words/whisperRun.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { CLOSED_BY_CLIENT, SERVER_HOST } from '../../core/processes/askLocalServer.ts';
import { askOwnServer } from '../../core/processes/ownServer.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { engineThreads, type WordOptions } from './engineDeps.ts';
import { runLimitMs, TimeLimitError } from './runHelper.ts';
import { type RunServer, withServer } from './runServer.ts';

const WHISPER_PORTS = [8230, 8249] as const;

interface WhisperEngine {
  program: string;
  modelFile: string;
  preset: string;
}

export async function whisperWords(
  { program, ...model }: WhisperEngine,
  wav: string,
  { signal, language }: WordOptions,
  needs: ServerProcessNeeds,
): Promise<TimedWord[]> {
  const requestPath = `/${crypto.randomUUID()}`;
  const run = {
    program,
    env: { WHISPER_REQUEST_PATH: requestPath },
    ports: WHISPER_PORTS,
    argsFor: (port: number) =>
      whisperWordArgs({ ...model, port, threads: engineThreads(), language: baseLanguage(language) }),
    pidFile: 'reprocess-whisper',
    // Its output reaches a pipe only when it ends, so it is asked whether it listens.
    isReady: async ({ port, process }: RunServer) => (await askOwnServer(process.pid, port)) !== null,
    signal,
  } as const;
  return whisperTokensToWords(
    await withServer(run, needs, ({ port }) => postMultipart(port, requestPath, wav, signal)),
  );
}

/** The file goes from the disk to the server without ever being in memory as a whole. */
async function postMultipart(
  port: number,
  requestPath: string,
  wav: string,
  signal?: AbortSignal,
): Promise<WhisperResponse> {
  const boundary = `----OrvaneReprocess${Date.now().toString(16)}`;
  const part = (headers: string) => `--${boundary}\r\nContent-Disposition: form-data; ${headers}\r\n\r\n`;
  const fields = Object.entries(WHISPER_WORD_FIELDS).map(
    ([name, value]) => `${part(`name="${name}"`)}${value}\r\n`,
  );
  const head = fields.join('') + part('name="file"; filename="audio.wav"\r\nContent-Type: audio/wav');
  const tail = `\r\n--${boundary}--\r\n`;
  const headers = {
    ...CLOSED_BY_CLIENT.headers,
    'Content-Type': `multipart/form-data; boundary=${boundary}`,
    'Content-Length': Buffer.byteLength(head + tail) + (await stat(wav)).size,
  };
  const address = { host: SERVER_HOST, port, path: `${requestPath}/inference`, method: 'POST' };
  const timeout = runLimitMs(wav);
  const sending = request({ ...address, ...CLOSED_BY_CLIENT, headers, timeout, signal });
  sending.on('timeout', () => sending.destroy(new TimeLimitError('whisper-server', timeout)));
  async function* body() {
    yield head;
    yield* createReadStream(wav);
    yield tail;
  }
  const [[response]] = await Promise.all([once(sending, 'response'), pipeline(body, sending)]);
  return parseAnswer(response);
}

async function parseAnswer(response: IncomingMessage): Promise<WhisperResponse> {
  const answer = await text(response);
  if (response.statusCode !== 200) {
    throw new Error(`whisper-server returned ${response.statusCode}: ${answer.slice(0, 300)}`);
  }
  try {
    return Object(JSON.parse(answer));
  } catch (failure) {
    throw new Error(`Unreadable whisper-server response: ${messageOf(failure)}`);
  }
}

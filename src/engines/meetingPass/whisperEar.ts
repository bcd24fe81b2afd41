import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { askOwnServer } from '../../service/core/processes/ownServer.ts';
import { delay } from '../../shared/async/delay.ts';
import type { Ear } from '../../shared/meetings/words/hearTrack.ts';
import { FLUID_EMISSION_LAG_SECONDS } from '../../shared/meetings/words/timedWords.ts';
import { type WhisperResponse, whisperTokensToWords } from '../../shared/meetings/words/tokensToWords.ts';
import { type WhisperRun, whisperWordArgs, whisperWordForm } from '../../shared/meetings/words/whisperRun.ts';
import { whisperEnvironment } from '../../shared/speech/whisperEnvironment.ts';
import type { WhisperForm } from '../../shared/speech/whisperForm.ts';

const START_TIMEOUT_MS = 180_000;
/** Has the kernel end the server when this program is killed. */
const SETPRIV = '/usr/bin/setpriv';

/** Runs a whisper server for as long as it is open. */
export async function whisperEar(program: string, run: Omit<WhisperRun, 'port'>): Promise<Ear> {
  const port = await freePort();
  const command = [program, ...whisperWordArgs({ ...run, port })];
  const [first = program, ...args] = existsSync(SETPRIV)
    ? [SETPRIV, '--pdeathsig', 'TERM', ...command]
    : command;
  const requestPath = `/${crypto.randomUUID()}`;
  const server = spawn(first, args, {
    env: { ...process.env, ...whisperEnvironment(process.env), WHISPER_REQUEST_PATH: requestPath },
    stdio: ['ignore', 'ignore', 'inherit'],
    windowsHide: true,
  });
  const close = () => void server.kill();
  await untilListening(server, port).catch((failure) => {
    close();
    throw failure;
  });
  return {
    missingLagSeconds: FLUID_EMISSION_LAG_SECONDS,
    hear: async (samples) =>
      whisperTokensToWords(
        await post(port, `${requestPath}/inference`, whisperWordForm(samples, run.language)),
      ),
    close,
  };
}

async function freePort(): Promise<number> {
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address() as AddressInfo;
  await once(probe.close(), 'close');
  return port;
}

async function untilListening(server: ChildProcess, port: number): Promise<void> {
  await once(server, 'spawn');
  const deadline = performance.now() + START_TIMEOUT_MS;
  while ((await askOwnServer(server.pid, port)) === null) {
    if (server.exitCode !== null || server.signalCode !== null)
      throw new Error(`whisper-server exited ${server.exitCode}`);
    if (performance.now() > deadline) throw new Error("whisper-server didn't start in time");
    await delay(50);
  }
}

/** Waits however long the answer takes: the service ends a pass that is too slow. */
async function post(port: number, path: string, { headers, body }: WhisperForm): Promise<WhisperResponse> {
  const asking = request({ host: '127.0.0.1', port, path, method: 'POST', headers }).end(body);
  const [answer] = (await once(asking, 'response')) as [IncomingMessage];
  const reply = await text(answer);
  if (answer.statusCode !== 200) throw new Error(`whisper-server returned ${answer.statusCode}: ${reply}`);
  return JSON.parse(reply);
}

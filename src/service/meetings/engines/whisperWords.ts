/*
 * Hears a wav with a whisper server that is started for this one run, and answers its words with
 * their times. The loudness is measured before the server starts; hearTrack then asks for
 * stretches of the track, and each is posted to the server and its tokens made into words. Pieces
 * known from before are handed in, and new ones are added as they come. One time limit covers all
 * the hearing, together with the caller's own signal.
 */
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { type HeardPiece, hearTrack } from '../../../shared/meetings/words/hearTrack.ts';
import {
  baseLanguage,
  FLUID_EMISSION_LAG_SECONDS,
  type TimedWord,
} from '../../../shared/meetings/words/timedWords.ts';
import { type WhisperResponse, whisperTokensToWords } from '../../../shared/meetings/words/tokensToWords.ts';
import { whisperWordArgs, whisperWordForm } from '../../../shared/meetings/words/whisperRun.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { whisperEnvironment } from '../../../shared/speech/whisperEnvironment.ts';
import type { WhisperForm } from '../../../shared/speech/whisperForm.ts';
import { CLOSED_BY_CLIENT, SERVER_HOST } from '../../core/processes/askLocalServer.ts';
import { askOwnServer } from '../../core/processes/ownServer.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { engineThreads, type RunOptions } from './engineDeps.ts';
import { runLimitMs, TimeLimitError } from './runHelper.ts';
import { type RunServer, withServer } from './runServer.ts';
import { wavLoudness, wavOnDisk } from './wavFiles.ts';

const WHISPER_PORTS = [8230, 8249] as const;

interface WhisperEngine {
  program: string;
  modelFile: string;
  preset: string;
}

export async function whisperWords(
  { program, ...model }: WhisperEngine,
  wav: string,
  { signal, onHeard, pieces, ...options }: RunOptions,
  needs: ServerProcessNeeds,
): Promise<TimedWord[]> {
  const language = baseLanguage(options.language);
  // A new path for each run. The server learns it from its environment and postPiece puts it
  // before each request, so both must get the same value.
  const requestPath = `/${crypto.randomUUID()}`;
  const run = {
    program,
    env: { ...whisperEnvironment(process.env), WHISPER_REQUEST_PATH: requestPath },
    ports: WHISPER_PORTS,
    argsFor: (port: number) => whisperWordArgs({ ...model, port, threads: engineThreads(), language }),
    pidFile: 'reprocess-whisper',
    // Its output reaches a pipe only when it ends, so it is asked whether it listens.
    isReady: async ({ port, process }: RunServer) => (await askOwnServer(process.pid, port)) !== null,
    signal,
  } as const;
  const track = { samples: wavOnDisk(wav), levels: await wavLoudness(wav) };
  return withServer(run, needs, async ({ port }) => {
    // Starts only when the server is ready, so its start does not count. It is not renewed for
    // each piece.
    const limit = AbortSignal.timeout(runLimitMs(wav));
    const either = AbortSignal.any([limit, ...(signal ? [signal] : [])]);
    const ear = {
      missingLagSeconds: FLUID_EMISSION_LAG_SECONDS,
      hear: async (samples: Int16Array) =>
        whisperTokensToWords(await postPiece(port, requestPath, whisperWordForm(samples, language), either)),
      close: () => undefined,
    };
    const hearing = {
      known: pieces?.known ?? [],
      // The piece is stored before the progress is told, so whoever hears of a part can rely on
      // its piece having been added.
      onHeard(part: number, piece: HeardPiece) {
        pieces?.add(piece);
        onHeard?.(part);
      },
    };
    return hearTrack(track, () => ear, hearing).catch((failure) => {
      // An abort looks the same to the request whoever caused it, so the limit's own signal is
      // asked. A cancelled run keeps its own failure.
      throw limit.aborted ? new TimeLimitError('whisper-server', runLimitMs(wav)) : failure;
    });
  });
}

async function postPiece(
  port: number,
  requestPath: string,
  { headers, body }: WhisperForm,
  signal: AbortSignal,
): Promise<WhisperResponse> {
  const address = { host: SERVER_HOST, port, path: `${requestPath}/inference`, method: 'POST' };
  // The headers are merged by hand, because a plain headers field would replace those of
  // CLOSED_BY_CLIENT. The signal ends a request that is under way.
  const sending = request({
    ...address,
    ...CLOSED_BY_CLIENT,
    headers: { ...CLOSED_BY_CLIENT.headers, ...headers },
    signal,
  });
  // once also rejects when the request emits an error, which is how a refused connection or an
  // abort reaches the caller.
  const [response] = await once(sending.end(body), 'response');
  return parseAnswer(response);
}

async function parseAnswer(response: IncomingMessage): Promise<WhisperResponse> {
  // The body is read before the status is looked at, since a failed answer carries its reason
  // there.
  const answer = await text(response);
  if (response.statusCode !== 200) {
    throw new Error(`whisper-server returned ${response.statusCode}: ${answer.slice(0, 300)}`);
  }
  try {
    // Object turns a JSON null into an empty object, so reading a field of the answer cannot
    // throw.
    return Object(JSON.parse(answer));
  } catch (failure) {
    throw new Error(`Unreadable whisper-server response: ${messageOf(failure)}`);
  }
}

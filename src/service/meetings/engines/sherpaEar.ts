/*
 * Hears pieces of speech through a sherpa-onnx server over a WebSocket, either on the server the
 * user dictates with, lent between dictations, or on one started from the run settings. The model
 * decides once whether a piece goes as a single clip or as a stream. Both ways share converse,
 * which opens a connection for each piece, gathers the messages until it closes and leaves their
 * reading to the caller.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { WebSocket } from 'ws';
import { attempt } from '../../../shared/attempt.ts';
import type { TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { type SherpaResult, sherpaTokensToWords } from '../../../shared/meetings/words/tokensToWords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isOnlineParakeetModel } from '../../../shared/speech/parakeetModelInfo.ts';
import { toFloats } from '../../../shared/speech/planChunks.ts';
import { waitForClose } from '../../core/processes/stopProcess.ts';
import { buildClipFrame } from '../../speech/sherpa/decodeClip.ts';
import { CONNECTION_ENVIRONMENT, connectTo } from '../../speech/sherpa/parakeetConnection.ts';
import { buildParakeetWsArgs } from '../../speech/sherpa/parakeetWsArgs.ts';
import type { ParakeetWsServer } from '../../speech/sherpa/parakeetWsServer.ts';
import { sherpaThreads } from './engineDeps.ts';
import type { ServedEar } from './hearOnServer.ts';

const SHERPA_PORTS = [6040, 6059] as const;
/**
 * Half a second at 16 kHz.
 */
const STREAM_SEND_SAMPLES = 8000;
/** A connection is seen to break a moment before its server is seen to have ended. */
const EXIT_GRACE_MS = 500;

interface SherpaEngine {
  program: string;
  model: string;
  folder: string;
  /** What the user dictates with. */
  dictation: Pick<ParakeetWsServer, 'lendBetweenDictations'> | undefined;
}

/**
 * The little that hearing needs, so that a lent server and a started one both fit.
 */
interface Server {
  port: number;
  process: ChildProcess;
}

/**
 * Both added fields can be absent; hearStream then numbers the segment itself and counts its start
 * as 0.
 */
type StreamResult = SherpaResult & { segment?: number; start_time?: number };

/** There is one connection at a time. */
const sherpaArgs = (id: string, folder: string, port: number): string[] =>
  buildParakeetWsArgs({ id, folder, language: null }, { port, threads: sherpaThreads() }).map((arg) =>
    arg.startsWith('--num-work-threads=') ? '--num-work-threads=1' : arg,
  );

export function sherpaEar({ program, model, folder, dictation }: SherpaEngine): ServedEar {
  const isStreaming = isOnlineParakeetModel(model);
  const hear = isStreaming ? hearStream : hearClip;
  return {
    // A transducer reports each word late by itself.
    missingLagSeconds: 0,
    // Null comes back both when there is no dictation server and when the loan yields nothing. A
    // stream listens to the loan's own signal, so it can be cut when the server is wanted back.
    hearBetweenDictations: async (samples, signal) =>
      (await dictation?.lendBetweenDictations(
        model,
        // The server hears a clip to its end in any case, beside what else it is sent.
        (server, free) => hear(server, samples, isStreaming ? free : signal),
        signal,
      )) ?? null,
    run: {
      program,
      ports: SHERPA_PORTS,
      // A function, as the port is known only when the server is about to start.
      argsFor: (port) => sherpaArgs(model, folder, port),
      env: CONNECTION_ENVIRONMENT,
      pidFile: 'reprocess-sherpa',
      // The server prints this once it takes connections.
      isReady: ({ startupOutput }) => startupOutput.includes('Listening on:'),
    },
    hearOn: (server) => (samples, signal) => hear(server, samples, signal),
  };
}

/** Answers all that the server said before the connection closed. */
async function converse(
  port: number,
  signal: AbortSignal,
  open: (socket: WebSocket) => void,
  reply: (socket: WebSocket, message: string) => void,
): Promise<string[]> {
  // A listener added after the abort would not be called, so a signal that has already fired must
  // be caught here.
  signal.throwIfAborted();
  // A piece ends at a pause. Cut once more, it would lose the word there.
  const socket = connectTo(port, { headers: { Segments: 'one' } });
  const messages: string[] = [];
  // Drops the connection without a closing handshake, so the wait below ends even if the server is
  // busy.
  const cut = () => socket.terminate();
  signal.addEventListener('abort', cut);
  socket.on('open', () => open(socket));
  socket.on('message', (message) => {
    messages.push(String(message));
    reply(socket, String(message));
  });
  // Rejects if the socket reports an error, such as a refused connection. The listener is removed
  // either way, as the signal may outlive this piece.
  await once(socket, 'close').finally(() => signal.removeEventListener('abort', cut));
  // A cut also ends in 'close'. Without this check the messages so far would pass for a full
  // answer.
  signal.throwIfAborted();
  return messages;
}

/**
 * Sends the piece as one frame. The 'Done' goes out only once an answer has come, and the server
 * then closes the connection.
 */
async function hearClip({ port }: Server, samples: Int16Array, signal: AbortSignal): Promise<TimedWord[]> {
  const answers = await converse(
    port,
    signal,
    (socket) => socket.send(buildClipFrame(toFloats(samples))),
    (socket) => socket.send('Done'),
  );
  const answer = answers.at(-1);
  if (answer === undefined) throw new Error('sherpa-onnx closed before it returned a result');
  try {
    return sherpaTokensToWords(JSON.parse(answer));
  } catch (failure) {
    throw new Error(`Unreadable sherpa-onnx result: ${messageOf(failure)}`);
  }
}

async function hearStream(
  { port, process }: Server,
  samples: Int16Array,
  signal: AbortSignal,
): Promise<TimedWord[]> {
  const speech = toFloats(samples);
  const send = (socket: WebSocket) => {
    // 20,000 samples go out as 8000, 8000 and 4000, since subarray stops at the end. An empty
    // piece sends just 'Done'.
    for (let start = 0; start < speech.length; start += STREAM_SEND_SAMPLES) {
      socket.send(speech.subarray(start, start + STREAM_SEND_SAMPLES));
    }
    socket.send('Done');
  };
  // Here the closing is up to this side, and it waits for 'Done!' so that the last results are in.
  const messages = await converse(
    port,
    signal,
    send,
    (socket, message) => message === 'Done!' && socket.close(),
  );
  // Else half a transcript would be saved as the whole.
  if (!messages.includes('Done!') && (await waitForClose(process, EXIT_GRACE_MS))) {
    throw new Error('sherpa-onnx ended before it had heard the whole recording');
  }
  // A later result for a segment replaces the earlier one but keeps its place, so messages for
  // segments 0, 0 and 1 leave two entries in order.
  const segments = new Map<number, StreamResult>();
  for (const message of messages) {
    // 'Done!' isn't JSON, so it becomes null and is skipped.
    const result = attempt((): StreamResult | null => JSON.parse(message), null);
    // A result without a number takes the next free place: with segments 0 and 1 present it
    // becomes 2.
    if (result) segments.set(result.segment ?? segments.size, result);
  }
  // Each segment counts its times from its own start.
  return [...segments.values()].flatMap((result) =>
    sherpaTokensToWords(result, Number(result.start_time) || 0),
  );
}

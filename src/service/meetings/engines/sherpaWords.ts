/*
 * Transcribes a whole WAV file with one sherpa-onnx server and answers its words on the file's own
 * clock. The samples are cut into chunks, and each is heard over a connection of its own before
 * the next begins. Streaming models get long chunks sent bit by bit, others get shorter clips in
 * one frame. Each decoder adds the chunk's start to the times, and the joined words are sorted and
 * finished at the end.
 */
import { once } from 'node:events';
import type { WebSocket } from 'ws';
import { attempt } from '../../../shared/attempt.ts';
import { finishWords, SAMPLE_RATE, type TimedWord } from '../../../shared/meetings/words/timedWords.ts';
import { type SherpaResult, sherpaTokensToWords } from '../../../shared/meetings/words/tokensToWords.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isOnlineParakeetModel } from '../../../shared/speech/parakeetModelInfo.ts';
import { planChunks, toFloats } from '../../../shared/speech/planChunks.ts';
import type { ServerProcessNeeds } from '../../core/processes/serverProcess.ts';
import { waitForClose } from '../../core/processes/stopProcess.ts';
import { buildClipFrame } from '../../speech/sherpa/decodeClip.ts';
import { CONNECTION_ENVIRONMENT, connectTo } from '../../speech/sherpa/parakeetConnection.ts';
import { buildParakeetWsArgs } from '../../speech/sherpa/parakeetWsArgs.ts';
import { type RunOptions, sherpaThreads } from './engineDeps.ts';
import { assertNotCancelled } from './runHelper.ts';
import { type RunServer, withServer } from './runServer.ts';
import { wavOnDisk } from './wavFiles.ts';

const SHERPA_PORTS = [6040, 6059] as const;
/** A streaming model takes any length; the bound only spares memory. */
const STREAM_MAX_SECONDS = 600;
/**
 * Goes to planChunks with the bound above, for streaming models only; the others use its defaults.
 */
const STREAM_SEARCH_SECONDS = 30;
const STREAM_SEND_SAMPLES = 8000;
/**
 * Two hours for a single chunk, not for the file.
 */
const CHUNK_LIMIT_MS = 2 * 3_600_000;
/** A connection is seen to break a moment before its server is seen to have ended. */
const EXIT_GRACE_MS = 500;

interface SherpaEngine {
  program: string;
  model: string;
  folder: string;
}

/**
 * Stays the same for all chunks of a file, while each chunk opens its own socket.
 */
interface Connection {
  server: RunServer;
  signal: AbortSignal | undefined;
}

/**
 * The start is in seconds from the beginning of the chunk, not of the file.
 */
type StreamResult = SherpaResult & { segment?: number; start_time?: number };

/** There is one connection at a time. */
const sherpaArgs = (model: string, folder: string, port: number): string[] =>
  buildParakeetWsArgs({ id: model, folder, language: null }, { port, threads: sherpaThreads() }).map((arg) =>
    arg.startsWith('--num-work-threads=') ? '--num-work-threads=1' : arg,
  );

/**
 * The signal is looked at before and after each chunk's conversation, and an abort in between cuts
 * the socket.
 */
export async function sherpaWords(
  { program, model, folder }: SherpaEngine,
  wav: string,
  { signal, onHeard }: RunOptions,
  needs: ServerProcessNeeds,
): Promise<TimedWord[]> {
  const isOnline = isOnlineParakeetModel(model);
  const run = {
    program,
    ports: SHERPA_PORTS,
    // The port is filled in when the server starts.
    argsFor: (port: number) => sherpaArgs(model, folder, port),
    env: CONNECTION_ENVIRONMENT,
    pidFile: 'reprocess-sherpa',
    isReady: ({ startupOutput }: RunServer) => startupOutput.includes('Listening on:'),
    signal,
  } as const;
  return withServer(run, needs, async (server) => {
    const samples = wavOnDisk(wav);
    // Both decoders take the same arguments and answer words with the offset already added, so the
    // loop needn't know which it has.
    const decode = isOnline ? decodeOnlineStream : decodeOfflineChunk;
    const words: TimedWord[] = [];
    for (const [start, end] of isOnline
      ? planChunks(samples, STREAM_MAX_SECONDS, STREAM_SEARCH_SECONDS)
      : planChunks(samples)) {
      // Floats are made for one chunk at a time, which keeps a long recording from being held in
      // that larger form as a whole.
      const chunk = toFloats(samples.subarray(start, end));
      // At 16 kHz a chunk that starts at sample 480,000 gets the offset 30 seconds. Awaiting here
      // keeps to one connection at a time, which the single work thread of the server counts on.
      words.push(...(await decode(chunk, start / SAMPLE_RATE, { server, signal })));
      // The share of the file heard so far: an end at 480,000 of 1,920,000 samples gives 0.25.
      onHeard?.(end / samples.length);
    }
    // Sorted by start over all chunks before finishWords sees them, so it gets one list in time
    // order.
    return finishWords(words.sort((first, second) => first.start - second.start));
  });
}

/** Answers all that the server said before the connection closed. */
async function converse(
  { server: { port }, signal }: Connection,
  open: (socket: WebSocket) => void,
  reply: (socket: WebSocket, message: string) => void,
): Promise<string[]> {
  // Spares opening a socket for work that is already cancelled.
  assertNotCancelled(signal);
  const socket = connectTo(port);
  const messages: string[] = [];
  const cut = () => socket.terminate();
  // Without a limit, a server that hangs with its connection open would keep the wait below from
  // ending.
  const timer = setTimeout(cut, CHUNK_LIMIT_MS);
  signal?.addEventListener('abort', cut);
  socket.on('open', () => open(socket));
  socket.on('message', (message) => {
    messages.push(String(message));
    reply(socket, String(message));
  });
  // Runs on an error too. A timer left behind would keep the process alive, and listeners would
  // pile up on the signal with each chunk.
  await once(socket, 'close').finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cut);
  });
  // An abort closes the socket like a normal end does, so the two are told apart here.
  assertNotCancelled(signal);
  return messages;
}

/**
 * The answer to the one frame triggers 'Done', after which the server closes and the wait in
 * converse ends.
 */
async function decodeOfflineChunk(
  samples: Float32Array,
  offset: number,
  connection: Connection,
): Promise<TimedWord[]> {
  const answers = await converse(
    connection,
    (socket) => socket.send(buildClipFrame(samples)),
    (socket) => socket.send('Done'),
  );
  // The last message is taken as the result; none at all means that the connection closed too
  // early.
  const answer = answers.at(-1);
  if (answer === undefined) throw new Error('sherpa-onnx closed before it returned a result');
  try {
    // The server counts from the start of the clip, so the offset moves the words to their place
    // in the file.
    return sherpaTokensToWords(JSON.parse(answer), offset);
  } catch (failure) {
    throw new Error(`Unreadable sherpa-onnx result: ${messageOf(failure)}`);
  }
}

async function decodeOnlineStream(
  samples: Float32Array,
  offset: number,
  connection: Connection,
): Promise<TimedWord[]> {
  // All parts are queued as soon as the socket opens, without waiting for results, which arrive
  // while later parts are still being sent.
  const send = (socket: WebSocket) => {
    for (let start = 0; start < samples.length; start += STREAM_SEND_SAMPLES) {
      // A view on the chunk's memory, not a copy; the last part may be shorter.
      socket.send(samples.subarray(start, start + STREAM_SEND_SAMPLES));
    }
    socket.send('Done');
  };
  // Results before 'Done!' are only gathered. Closing earlier would lose the segments still to
  // come.
  const messages = await converse(
    connection,
    send,
    (socket, message) => message === 'Done!' && socket.close(),
  );
  // Else half a transcript would be saved as the whole.
  if (!messages.includes('Done!') && (await waitForClose(connection.server.process, EXIT_GRACE_MS))) {
    throw new Error('sherpa-onnx ended before it had heard the whole recording');
  }
  // Keyed by segment so that the last result for each one counts and its words don't appear twice.
  const segments = new Map<number, StreamResult>();
  for (const message of messages) {
    const result = attempt((): StreamResult | null => JSON.parse(message), null);
    // For a chunk at 600 seconds, a segment that starts at 12.5 has its words moved by 612.5
    // below. One without a start is moved by 600 alone.
    if (result) segments.set(result.segment ?? segments.size, result);
  }
  // Each segment counts its times from its own start.
  return [...segments.values()].flatMap((result) =>
    sherpaTokensToWords(result, offset + (Number(result.start_time) || 0)),
  );
}

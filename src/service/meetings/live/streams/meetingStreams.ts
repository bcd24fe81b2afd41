import { answerWithin } from '../../../../shared/async/answerWithin.ts';
import { deferred } from '../../../../shared/async/deferred.ts';
import type { MeetingLinesMissing, MeetingTrackKind } from '../../../../shared/bridge/meetingRecords.ts';
import { detailsOf } from '../../../../shared/codedError.ts';
import type { Logger } from '../../../../shared/logger.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { classifyNetworkError } from '../../../../shared/networkErrors.ts';
import { MEETING_STREAM_SAMPLE_RATE } from '../../../../shared/speech/audioUtils.ts';
import type { SessionText, StreamingClient } from '../../../speech/cloud/streaming/streamingClient.ts';
import { computeChunkStats, isAudible } from '../../sound/meetingMicGate.ts';
import type { MeetingChunk, PushToOwner } from '../records.ts';
import {
  type CloudSpeech,
  getMeetingConnectionKey,
  type StreamingOptions,
} from './meetingStreamingProviders.ts';
import { ReconnectAudio, sendMeetingStreamingAudio } from './reconnectAudio.ts';

export interface StreamListener {
  push: PushToOwner;
  onPartial(source: MeetingTrackKind, text: string): void;
  onFinal(source: MeetingTrackKind, text: string, startedAt: number, endedAt: number): void;
}

export interface MeetingStreamsNeeds {
  options: StreamingOptions;
  hasSystemAudio: boolean;
  cloud: CloudSpeech;
  /** To the window that asked for them, until a meeting takes them over. */
  push: PushToOwner;
  logger: Logger;
}

type Clients = Map<MeetingTrackKind, StreamingClient>;

/** After the first attempts. Together they last about as long as the sound that is kept meanwhile. */
const RECONNECT_PAUSES_MS = [1000, 3000, 7000, 15_000];
const LATER_PAUSE_MS = 60_000;
/** For so long a start waits. A network that swallows everything answers after half a minute, and people speak. */
const START_PATIENCE_MS = 2000;
/** The system's sound is digitally silent between words; at a microphone's threshold soft voices open no turn. */
const MEETING_SYSTEM_VAD_THRESHOLD = 0.3;

const isOutOfReach = (failure: unknown): boolean =>
  classifyNetworkError(failure) !== null || detailsOf(failure).code === 'NETWORK_ERROR';

const allConnected = (clients: Clients): boolean =>
  clients.size > 0 && [...clients.values()].every((client) => client.isConnected);

async function disconnectAll(clients: Iterable<StreamingClient>, inOrder: boolean): Promise<SessionText[]> {
  const ends = await Promise.allSettled([...clients].map((client) => client.disconnect(inOrder)));
  return ends.map((end) => (end.status === 'fulfilled' ? end.value : { text: '', incomplete: true }));
}

/**
 * A meeting's connections to its speech provider, one for each source. A lost one comes back with its newest sound. The
 * recording never depends on them.
 */
export class MeetingStreams {
  readonly #needs: MeetingStreamsNeeds;
  readonly #kept = { mic: new ReconnectAudio(), system: new ReconnectAudio() };
  #sources: MeetingTrackKind[];
  #clients: Clients = new Map();
  #listener: StreamListener | null = null;
  readonly #closing = deferred<void>();
  #isRecovering = false;
  /** Of these the provider has got speech since its last words. */
  readonly #unwritten = new Set<MeetingTrackKind>();
  #hasLostWords = false;
  #missing: MeetingLinesMissing | null = null;
  #isClosed = false;

  constructor(needs: MeetingStreamsNeeds) {
    this.#needs = needs;
    this.#sources = needs.hasSystemAudio ? ['mic', 'system'] : ['mic'];
  }

  /** Whether they are open and what a start with these options would open. */
  canServe(options: StreamingOptions, hasSystemAudio: boolean): boolean {
    return (
      allConnected(this.#clients) &&
      (!hasSystemAudio || this.#clients.has('system')) &&
      getMeetingConnectionKey(options) === getMeetingConnectionKey(this.#needs.options)
    );
  }

  async connectRealtimeStreaming(): Promise<void> {
    if (allConnected(this.#clients)) return;
    this.#clients = await this.#open('startup');
  }

  /** A meeting begins, from here on its connections are brought back. */
  async serve(listener: StreamListener): Promise<void> {
    this.#listener = listener;
    if (allConnected(this.#clients)) return;
    const opening = this.#open('startup');
    const clients = await answerWithin(opening, START_PATIENCE_MS, null).catch(() => null);
    if (clients) this.#clients = clients;
    else void this.#recoverConnection(opening);
  }

  /** Whether the provider got all the sound and wrote it down. Known once they are closed. */
  get hasAllText(): boolean {
    return !this.#hasLostWords && !Object.values(this.#kept).some((kept) => kept.hasSoundLeft);
  }

  send(source: MeetingTrackKind, chunk: MeetingChunk): void {
    if (this.#isClosed || !this.#sources.includes(source)) return;
    const client = this.#clients.get(source);
    if (client?.isConnected && sendMeetingStreamingAudio(client, chunk)) {
      if (isAudible(computeChunkStats(chunk.bytes))) this.#unwritten.add(source);
      return;
    }
    if (this.#isRecovering || !client?.isConnected) this.#kept[source].keep(chunk);
  }

  /** So much was not recorded, and a provider's times count only the sound that it gets. */
  skip(source: MeetingTrackKind, milliseconds: number): void {
    const client = this.#clients.get(source);
    if (client?.sessionStartedAt) client.sessionStartedAt += milliseconds;
  }

  async dropSystem(): Promise<void> {
    const client = this.#clients.get('system');
    this.#sources = ['mic'];
    this.#clients.delete('system');
    if (client) await disconnectAll([client], false);
  }

  /** In order, the last lines still reach the listener. Answers what each connection heard, the microphone's first. */
  close({ inOrder }: { inOrder: boolean }): Promise<string[]> {
    const clients = this.#clients;
    this.#isClosed = true;
    this.#closing.resolve();
    this.#clients = new Map();
    return this.#end(clients, inOrder);
  }

  /** A broken one takes along what was sent and not yet written: minutes, where its path has died without a word. */
  async #end(clients: Clients, inOrder: boolean): Promise<string[]> {
    const sources = [...clients.keys()];
    const ends = await disconnectAll(clients.values(), inOrder);
    this.#hasLostWords ||= sources.some((source, at) => ends[at]?.incomplete && this.#unwritten.has(source));
    return ends.map(({ text }) => text);
  }

  get #push(): PushToOwner {
    return this.#listener?.push ?? this.#needs.push;
  }

  async #open(during: 'startup' | 'reconnect'): Promise<Clients> {
    const { cloud, options } = this.#needs;
    const sources = this.#sources;
    const tokens = await cloud.fetchRealtimeTokens(options.provider, sources.length, options);
    const clients: Clients = new Map();
    try {
      for (const source of sources) clients.set(source, await cloud.createStreamingClient(options.provider));
      if (!this.#isClosed) {
        await Promise.all(
          [...clients].map(([source, client], at) => this.#connect(client, source, tokens[at] ?? '')),
        );
      }
      if (allConnected(clients) && !this.#isClosed) return clients;
      throw new Error(`Meeting transcription connection closed during ${during}.`);
    } catch (error) {
      void disconnectAll(clients.values(), false);
      throw error;
    }
  }

  #connect(client: StreamingClient, source: MeetingTrackKind, token: string): Promise<void> {
    const { model, language, environment, tenant, keyterms } = this.#needs.options;
    const recover = () => {
      if (this.#clients.get(source) === client && this.#listener) void this.#recoverConnection();
    };
    client.onPartialTranscript = (text) => this.#listener?.onPartial(source, text);
    client.onFinalTranscript = (text, startedAt, endedAt) => {
      this.#unwritten.delete(source);
      this.#listener?.onFinal(source, client.completedSegments.at(-1) ?? text, startedAt, endedAt);
    };
    client.onError = ({ message }) => !this.#isClosed && this.#push('onMeetingTranscriptionError', message);
    client.onConnectionLost = recover;
    client.onSessionExpired = ({ proactive }) => {
      // A session that has run out takes no more sound, though its socket may stay open.
      if (!proactive) client.cleanup();
      recover();
    };
    return client.connect({
      ...{ token, model, language, environment, tenant, keyterms },
      sampleRate: MEETING_STREAM_SAMPLE_RATE,
      streamLabel: source,
      ...(source === 'system' && { vadThreshold: MEETING_SYSTEM_VAD_THRESHOLD }),
    });
  }

  /** Tries until there is a connection or the meeting ends. `opening` is an attempt that is under way. */
  async #recoverConnection(opening?: Promise<Clients>): Promise<void> {
    if (this.#isRecovering) return;
    this.#isRecovering = true;
    for (let attempt = 0; !this.#isClosed; attempt++) {
      try {
        this.#swapIn(await ((attempt === 0 && opening) || this.#open('reconnect')));
        break;
      } catch (failure) {
        if (this.#isClosed) return;
        const error = messageOf(failure);
        const facts = { error, attempt: attempt + 1 };
        this.#needs.logger.error('Meeting stream reconnect failed', facts, 'meeting');
        // A renewal ahead of time can wait: the old connections still work.
        if (allConnected(this.#clients)) break;
        // What a short break costs comes back with the connection.
        if (opening || attempt > 1)
          this.#tellOfMissing(
            isOutOfReach(failure)
              ? { reason: 'no-connection' }
              : { reason: 'failing', error, ...detailsOf(failure) },
          );
        await answerWithin(this.#closing.promise, RECONNECT_PAUSES_MS[attempt] ?? LATER_PAUSE_MS, undefined);
      }
    }
    if (this.#isClosed) return;
    this.#isRecovering = false;
    for (const kept of Object.values(this.#kept)) kept.clear();
    this.#tellOfMissing(null);
  }

  #tellOfMissing(missing: MeetingLinesMissing | null): void {
    if (missing?.reason !== this.#missing?.reason) this.#push('onMeetingLinesMissing', missing);
    this.#missing = missing;
  }

  /** Nothing waits between the replay and the swap, so no chunk goes to the old clients after it. */
  #swapIn(fresh: Clients): void {
    if (![...fresh].every(([source, client]) => this.#kept[source].replayTo(client))) {
      void disconnectAll(fresh.values(), false);
      throw new Error('Meeting audio could not be restored after reconnect.');
    }
    const old = this.#clients;
    this.#clients = fresh;
    void this.#end(old, true);
    if (!this.#sources.includes('system')) void this.dropSystem();
    this.#needs.logger.info('Meeting streams reconnected', undefined, 'meeting');
  }
}

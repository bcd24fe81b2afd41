import { delay } from '../../../../shared/async/delay.ts';
import type { MeetingTrackKind } from '../../../../shared/bridge/meetingRecords.ts';
import type { Logger } from '../../../../shared/logger.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { MEETING_STREAM_SAMPLE_RATE } from '../../../../shared/speech/audioUtils.ts';
import type { StreamingClient } from '../../../speech/cloud/streaming/streamingClient.ts';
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
  onFinal(source: MeetingTrackKind, text: string, startedAt: number): void;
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

/** Between five attempts. Together they last about as long as the sound that is kept meanwhile. */
const RECONNECT_PAUSES_MS = [1000, 3000, 7000, 15_000];
const MAX_MEETING_RECONNECTS = RECONNECT_PAUSES_MS.length + 1;
/** The system's sound is digitally silent between words; at a microphone's threshold soft voices open no turn. */
const MEETING_SYSTEM_VAD_THRESHOLD = 0.3;

const allConnected = (clients: Clients): boolean =>
  clients.size > 0 && [...clients.values()].every((client) => client.isConnected);

async function disconnectAll(clients: Iterable<StreamingClient>, inOrder: boolean): Promise<string[]> {
  const ends = await Promise.allSettled([...clients].map((client) => client.disconnect(inOrder)));
  return ends.map((end) => (end.status === 'fulfilled' ? end.value.text : ''));
}

/** A meeting's connections to its speech provider, one for each source. A lost one comes back with its sound. */
export class MeetingStreams {
  readonly #needs: MeetingStreamsNeeds;
  readonly #kept = { mic: new ReconnectAudio(), system: new ReconnectAudio() };
  #sources: MeetingTrackKind[];
  #clients: Clients = new Map();
  #listener: StreamListener | null = null;
  #isRecovering = false;
  #failedAttempts = 0;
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

  /** Only the connections of a running meeting are worth bringing back. */
  serve(listener: StreamListener): void {
    this.#listener = listener;
  }

  send(source: MeetingTrackKind, chunk: MeetingChunk): void {
    const client = this.#clients.get(source);
    if (!client || (client.isConnected && sendMeetingStreamingAudio(client, chunk))) return;
    if (this.#isRecovering || !client.isConnected) this.#kept[source].keep(chunk);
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
    this.#clients = new Map();
    return disconnectAll(clients.values(), inOrder);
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
    const recover = (cause: string) =>
      this.#clients.get(source) === client && void this.#recoverConnection(cause);
    client.onPartialTranscript = (text) => this.#listener?.onPartial(source, text);
    client.onFinalTranscript = (text, startedAt) =>
      this.#listener?.onFinal(source, client.completedSegments.at(-1) ?? text, startedAt);
    client.onError = ({ message }) => !this.#isClosed && this.#push('onMeetingTranscriptionError', message);
    client.onConnectionLost = ({ message }) =>
      recover(message || 'Meeting transcription connection could not be restored.');
    client.onSessionExpired = ({ proactive }) => {
      // A session that has run out takes no more sound, though its socket may stay open.
      if (!proactive) client.cleanup();
      recover('Meeting transcription session could not be renewed.');
    };
    return client.connect({
      ...{ token, model, language, environment, tenant, keyterms },
      sampleRate: MEETING_STREAM_SAMPLE_RATE,
      streamLabel: source,
      ...(source === 'system' && { vadThreshold: MEETING_SYSTEM_VAD_THRESHOLD }),
    });
  }

  async #recoverConnection(cause: string): Promise<void> {
    if (this.#isRecovering) return;
    this.#isRecovering = true;
    const isUsable = this.#listener !== null && (await this.#reconnectMeetingStreams());
    this.#isRecovering = false;
    for (const kept of Object.values(this.#kept)) kept.clear();
    if (isUsable || this.#isClosed) return;
    this.#push('onMeetingTranscriptionFatalError', cause);
    await this.close({ inOrder: true });
  }

  async #reconnectMeetingStreams(): Promise<boolean> {
    const { logger } = this.#needs;
    for (let tries = 0; this.#failedAttempts < MAX_MEETING_RECONNECTS && !this.#isClosed; tries++) {
      if (tries > 0) await delay(RECONNECT_PAUSES_MS[tries - 1] ?? 0);
      try {
        if (!this.#isClosed) this.#swapIn(await this.#open('reconnect'));
        this.#failedAttempts = 0;
        return true;
      } catch (failure) {
        if (this.#isClosed) break;
        const error = messageOf(failure);
        logger.error('Meeting stream reconnect failed', { error, attempt: ++this.#failedAttempts });
        this.#push('onMeetingTranscriptionError', error);
        // A renewal ahead of time can wait: the old connections still work.
        if (allConnected(this.#clients)) return true;
      }
    }
    if (!this.#isClosed)
      logger.error('Meeting reconnect limit reached', { attempts: this.#failedAttempts }, 'meeting');
    return false;
  }

  /** Nothing waits between the replay and the swap, so no chunk goes to the old clients after it. */
  #swapIn(fresh: Clients): void {
    if (![...fresh].every(([source, client]) => this.#kept[source].replayTo(client))) {
      void disconnectAll(fresh.values(), false);
      throw new Error('Meeting audio could not be restored after reconnect.');
    }
    const old = this.#clients;
    this.#clients = fresh;
    void disconnectAll(old.values(), true);
    this.#needs.logger.info('Meeting streams reconnected', { attempt: this.#failedAttempts + 1 }, 'meeting');
  }
}

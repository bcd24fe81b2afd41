import type {
  StreamingOptions,
  StreamingStart,
  StreamingStatus,
  StreamingStop,
  StreamingWarmup,
} from '../../../../shared/bridge/cloudSpeech.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { classifyAndLog } from '../../../../shared/networkErrors.ts';
import type { ShellWindow } from '../../../../shell/index.ts';
import { toIpcFailure } from '../../../core/hub/ipcFailure.ts';
import { whenPageEnds } from '../../../core/hub/whenPageEnds.ts';
import { SLEPT_MS, timeAsleep } from '../../../core/timeAsleep.ts';
import { type RealtimeNeeds, realtimeProvider } from './realtimeProviders.ts';
import type { DictationClient, StreamingCallbacks } from './streamingClient.ts';

/** A window's wish for a session. */
export interface StreamRequest {
  window: ShellWindow;
  provider: string;
  options: StreamingOptions;
}

interface Session extends StreamRequest {
  client: DictationClient;
  connected: Promise<void>;
  isConnecting: boolean;
  /** A dictation has it. Until then it only stands by. */
  isTaken: boolean;
  droppedFrames: number;
  sleptBefore: number;
  stopWatchingPage(): void;
}

const REWARM_DELAY_MS = 2000;
const DEAF = { onPartialTranscript: null, onFinalTranscript: null, onError: null, onSessionEnd: null };

const identityOf = ({ provider, options }: StreamRequest): string =>
  JSON.stringify([
    provider,
    ...realtimeProvider(provider).fixedAtConnect.map((name) => Reflect.get(options, name)),
  ]);

/** The one live session of dictation with a family of providers. It may be opened ahead, so that a start waits for nothing. */
export class DictationStream {
  readonly #needs: RealtimeNeeds;
  #session: Session | null = null;
  /** Whatever is next to happen to a session that nobody has taken. */
  #timer: NodeJS.Timeout | undefined;

  constructor(needs: RealtimeNeeds) {
    this.#needs = needs;
  }

  /** Never touches a session that a dictation has. */
  async warmUp(request: StreamRequest): Promise<StreamingWarmup> {
    try {
      const standing = this.#session?.isTaken ? this.#session : this.#standingBy(request);
      await (standing ?? this.#openAhead(request, Date.now())).connected;
      return { success: true, ...(standing && { alreadyWarm: true }) };
    } catch (failure) {
      return this.#failureOf(failure);
    }
  }

  async start(request: StreamRequest, callbacks: StreamingCallbacks): Promise<StreamingStart> {
    if (this.#session?.isTaken && this.#session.isConnecting)
      return { success: false, error: 'Operation in progress' };
    try {
      const warm = request.options.forceNew ? null : this.#standingBy(request);
      const session = warm ?? this.#open(request);
      clearTimeout(this.#timer);
      session.isTaken = true;
      Object.assign(session.client, { onConnectionLost: null, ...DEAF, ...callbacks });
      if (session.client.isConnected) session.client.takeOver();
      await session.connected;
      return { success: true, usedWarmConnection: warm !== null };
    } catch (failure) {
      const told = this.#failureOf(failure);
      return told.code === 'AUTH_EXPIRED' ? { ...told, error: 'Session expired' } : told;
    }
  }

  send(frame: Uint8Array): void {
    const session = this.#session;
    if (!session?.isTaken || session.client.sendAudio(frame)) return;
    const dropped = ++session.droppedFrames;
    if (dropped > 3 && dropped % 50 !== 0) return;
    const facts = { provider: session.provider, dropped, socketState: session.client.socketState };
    this.#needs.logger.warn('Audio send dropped', facts, 'streaming');
  }

  finalize(): void {
    if (this.#session?.isTaken) this.#session.client.finalize();
  }

  /** The last finals still reach the window, ahead of this answer, unless the dictation is thrown away. */
  async stop(discard = false): Promise<StreamingStop> {
    const session = this.#release();
    if (!session) return { success: true, text: '' };
    const { client } = session;
    const { text, incomplete } = await client.disconnect(session.isTaken && !discard);
    session.stopWatchingPage();
    const { currentModel: model, audioBytesSent } = client;
    return {
      success: true,
      text,
      audioBytesSent,
      ...(model && { model }),
      ...(incomplete && { incomplete }),
    };
  }

  status(): StreamingStatus {
    const { client, isTaken = false, isConnecting = false } = this.#session ?? {};
    const isOpen = client?.isConnected === true;
    return {
      isConnected: isOpen && isTaken,
      isConnecting,
      sessionId: client?.sessionId ?? null,
      hasWarmConnection: isOpen && !isTaken,
      hasValidToken: isOpen,
    };
  }

  /** Ends the session without a word to anybody. */
  drop(session = this.#session): void {
    if (!session) return;
    if (session === this.#session) this.#release();
    session.stopWatchingPage();
    Object.assign(session.client, { onConnectionLost: null, ...DEAF }).cleanup();
  }

  #release(): Session | null {
    const session = this.#session;
    clearTimeout(this.#timer);
    this.#session = null;
    return session;
  }

  /** Any other would send the dictation to the provider, the region or the language of an earlier one. */
  #standingBy(request: StreamRequest): Session | null {
    const session = this.#session;
    if (!session || session.isTaken || session.window !== request.window) return null;
    // The provider let go of it long ago, and only an unanswered ping would tell.
    const hasSleptOn = timeAsleep() - session.sleptBefore > SLEPT_MS;
    const isAlive = !hasSleptOn && (session.isConnecting || session.client.isConnected);
    return isAlive && identityOf(session) === identityOf(request) ? session : null;
  }

  #open({ window, provider, options }: StreamRequest): Session {
    const { client: createClient, credential } = realtimeProvider(provider);
    this.drop();
    const client = createClient(this.#needs);
    client.beginConnecting();
    const connect = async () => {
      const token = await credential(this.#needs, options);
      if (this.#session !== session) throw new Error('The session was ended before it had begun');
      await client.connect({ ...options, token });
    };
    const session: Session = {
      window,
      provider,
      options,
      client,
      isConnecting: true,
      isTaken: false,
      droppedFrames: 0,
      sleptBefore: timeAsleep(),
      stopWatchingPage: whenPageEnds(window, () => this.drop(session)),
      connected: connect()
        .catch((failure) => {
          this.drop(session);
          throw failure;
        })
        .finally(() => {
          session.isConnecting = false;
        }),
    };
    this.#session = session;
    return session;
  }

  #openAhead(request: StreamRequest, wantedAt: number): Session {
    const session = this.#open(request);
    session.connected.then(
      () => this.#session === session && !session.isTaken && this.#keepStandingBy(session, wantedAt),
      (failure) =>
        this.#needs.logger.debug('No session stands by', { error: messageOf(failure) }, 'streaming'),
    );
    return session;
  }

  #keepStandingBy(session: Session, wantedAt: number): void {
    const {
      closeAfterMs,
      renewAfterMs,
      reopenWithinMs = 0,
    } = realtimeProvider(session.provider).unused ?? {};
    const later = (milliseconds: number, run: () => void) => {
      clearTimeout(this.#timer);
      this.#timer = setTimeout(run, milliseconds);
    };
    session.client.standBy();
    if (closeAfterMs) later(closeAfterMs, () => this.drop());
    if (renewAfterMs) later(renewAfterMs, () => this.#openAhead(session, Date.now()));
    session.client.onConnectionLost = () => {
      if (Date.now() - wantedAt >= reopenWithinMs) this.drop();
      else later(REWARM_DELAY_MS, () => this.#openAhead(session, wantedAt));
    };
  }

  #failureOf(failure: unknown): StreamingStart {
    const network = classifyAndLog(failure, this.#needs.logger);
    const cause = network && {
      code: 'NETWORK_ERROR',
      messageKey: network.messageKey,
      networkCode: network.code,
    };
    return { ...toIpcFailure(failure), ...cause };
  }
}

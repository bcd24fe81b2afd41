import type { WebSocket } from 'ws';
import { deferred } from '../../../../shared/async/deferred.ts';
import { codedError, detailsOf } from '../../../../shared/codedError.ts';
import { messageOf } from '../../../../shared/messageOf.ts';

/** How one provider's socket becomes a session. */
export interface Handshake<Message> {
  open(): Promise<WebSocket>;
  /** Sent as soon as the socket is open. */
  greeting?: object;
  /** Without this, an open socket is a session. */
  confirms?(message: Message): boolean;
  timeoutMs: number;
  timeoutMessage: string;
  closedEarly(code: number): Error;
}

export interface ConnectionListener<Message> {
  onReady(): void;
  onMessage(message: Message): void;
  /** A session that was ready has ended by itself. */
  onLost(error: Error, wasClosed: boolean): void;
  onUnreadable(reason: string): void;
}

/** The path broke, or a server is overloaded or starts again. By any other code the provider refuses. */
const PASSING_CLOSURES = new Set([1001, 1006, 1011, 1012, 1013]);

const closedBy = (code: number, error: Error): Error =>
  PASSING_CLOSURES.has(code) && !detailsOf(error).code
    ? codedError(error.message, {
        code: 'NETWORK_ERROR',
        messageKey: 'streaming.errors.cloudUnreachable.generic',
      })
    : error;

const OPEN = 1;
const NORMAL_CLOSURE = 1000;
const PING_INTERVAL_MS = 15_000;

/** One socket's life. Once it has ended, neither its late events nor its timers reach anybody. */
export class Connection<Message> {
  readonly #handshake: Handshake<Message>;
  readonly #listener: ConnectionListener<Message>;
  readonly #ready = deferred<void>();
  readonly #timers = new Set<NodeJS.Timeout>();
  readonly #waits = new Set<() => void>();
  #socket: WebSocket | undefined;
  #phase: 'connecting' | 'ready' | 'ended' = 'connecting';

  constructor(handshake: Handshake<Message>, listener: ConnectionListener<Message>) {
    this.#handshake = handshake;
    this.#listener = listener;
    const late = codedError(handshake.timeoutMessage, {
      code: 'NETWORK_ERROR',
      messageKey: 'streaming.errors.cloudUnreachable.timeout',
    });
    this.after(handshake.timeoutMs, () => this.isReady || this.close(late));
    handshake.open().then(
      (socket) => this.#adopt(socket),
      (failure) => this.close(failure),
    );
  }

  /** Settles in every case, also when the connection is closed first. */
  get ready(): Promise<void> {
    return this.#ready.promise;
  }

  get isReady(): boolean {
    return this.#phase === 'ready';
  }

  get hasEnded(): boolean {
    return this.#phase === 'ended';
  }

  get socketState(): number | null {
    return this.#socket?.readyState ?? null;
  }

  /** Bytes go as they are, anything else as JSON. Answers whether it went out. */
  send(message: Uint8Array | object): boolean {
    if (this.#socket?.readyState !== OPEN) return false;
    this.#socket.send(message instanceof Uint8Array ? message : JSON.stringify(message));
    return true;
  }

  after(milliseconds: number, run: () => void): void {
    this.#timers.add(setTimeout(run, milliseconds));
  }

  every(milliseconds: number, run: () => void): void {
    this.#timers.add(setInterval(run, milliseconds));
  }

  /**
   * A path that dies silently would otherwise pass for a session, until the next dictation is lost in it. Only who has
   * answered a ping before has to answer the next.
   */
  keepAlive(): void {
    let [pings, pongs] = [0, 0];
    this.#socket?.on('pong', () => {
      pongs = pings;
    });
    const ping = () => {
      if (pongs > 0 && pongs < pings) return this.#socket?.terminate();
      pings++;
      if (this.#socket?.readyState === OPEN) this.#socket.ping();
    };
    ping();
    this.every(PING_INTERVAL_MS, ping);
  }

  /** Waits for the provider's messages to make something true, but no longer than the time or the connection lasts. */
  until(isTrue: () => boolean, milliseconds: number): Promise<void> {
    return new Promise((resolve) => {
      const finish = () => {
        clearTimeout(timer);
        this.#waits.delete(look);
        resolve();
      };
      const look = () => (this.hasEnded || isTrue() ? finish() : undefined);
      const timer = setTimeout(finish, milliseconds);
      this.#waits.add(look);
      look();
    });
  }

  /** Whoever still waits for the session hears the reason. */
  close(reason: Error = this.#handshake.closedEarly(NORMAL_CLOSURE)): void {
    this.#phase = 'ended';
    this.#ready.reject(reason);
    for (const timer of this.#timers) clearTimeout(timer);
    for (const look of this.#waits) look();
    this.#socket?.close(NORMAL_CLOSURE);
  }

  #adopt(socket: WebSocket): void {
    const { greeting, confirms, closedEarly } = this.#handshake;
    this.#socket = socket;
    socket.on('error', (error) => this.#end(error, false));
    if (this.hasEnded) {
      socket.close();
      return;
    }
    const opened = () => {
      if (greeting) this.send(greeting);
      if (!confirms) this.#becomeReady();
    };
    socket.on('message', (data) => this.#hear(String(data)));
    socket.on('close', (code) =>
      this.#end(
        closedBy(code, this.isReady ? new Error(`Connection lost (code: ${code})`) : closedEarly(code)),
        true,
      ),
    );
    if (socket.readyState === OPEN) opened();
    else socket.once('open', opened);
  }

  #becomeReady(): void {
    if (this.#phase !== 'connecting') return;
    this.#phase = 'ready';
    this.#listener.onReady();
    this.#ready.resolve();
  }

  #hear(text: string): void {
    if (this.hasEnded) return;
    try {
      const message: Message = JSON.parse(text);
      if (this.#handshake.confirms?.(message)) this.#becomeReady();
      this.#listener.onMessage(message);
    } catch (failure) {
      this.#listener.onUnreadable(messageOf(failure));
    }
    for (const look of this.#waits) look();
  }

  #end(error: Error, wasClosed: boolean): void {
    if (this.hasEnded) return;
    const wasReady = this.isReady;
    this.close(error);
    if (wasReady) this.#listener.onLost(error, wasClosed);
  }
}

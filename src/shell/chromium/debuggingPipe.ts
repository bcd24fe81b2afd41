import { EventEmitter } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import type { Commands, Events } from './protocol.ts';

interface PendingCommand {
  method: string;
  sessionId: string | undefined;
  resolve(result: never): void;
  reject(error: Error): void;
}
interface Refusal {
  code: number;
  message: string;
}
interface Message {
  id?: number;
  method?: keyof Events;
  params?: object;
  sessionId?: string;
  result?: never;
  error?: Refusal;
}

/** A command that nobody knows fails each time, and so does one with parameters of another kind. */
const isMisunderstood = ({ code, message }: Refusal): boolean =>
  code === -32601 || message === 'Invalid parameters';

/** One conversation over the pipe: with the browser itself or with one page. */
export class Session extends EventEmitter<Events> {
  readonly #pipe: DebuggingPipe;
  readonly #id: string | undefined;

  constructor(pipe: DebuggingPipe, id?: string) {
    super();
    this.#pipe = pipe;
    this.#id = id;
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...[parameters]: Commands[Method]['parameters'] extends Record<string, never>
      ? []
      : [Commands[Method]['parameters']]
  ): Promise<Commands[Method]['result']> {
    return this.#pipe.send(method, parameters ?? {}, this.#id);
  }

  /** A crashed page answers nothing that it was asked before. */
  refusePending(): void {
    this.#pipe.refusePending(this.#id);
  }

  /** For commands whose failure means nothing: the page may go at any moment. */
  tell<Method extends keyof Commands>(
    method: Method,
    ...parameters: Commands[Method]['parameters'] extends Record<string, never>
      ? []
      : [Commands[Method]['parameters']]
  ): void {
    this.send(method, ...parameters).catch(() => undefined);
  }
}

/** The browser's debugging protocol over two pipes: JSON texts, each ended by a zero byte. */
export class DebuggingPipe {
  readonly browser = new Session(this);
  readonly #output: Writable;
  readonly #sessions = new Map<string, Session>();
  readonly #pending = new Map<number, PendingCommand>();
  #unfinished: Buffer[] = [];
  #lastId = 0;
  #closed = false;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    output.on('error', () => this.#close());
    input.on('data', (bytes: Buffer) => this.#read(bytes));
    input.on('error', () => this.#close());
    input.on('close', () => this.#close());
  }

  session(id: string): Session {
    const session = this.#sessions.get(id) ?? new Session(this, id);
    this.#sessions.set(id, session);
    return session;
  }

  send(method: string, params: object, sessionId?: string): Promise<never> {
    if (this.#closed) return Promise.reject(new Error(`${method}: the browser has ended`));
    const id = ++this.#lastId;
    this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { method, sessionId, resolve, reject });
    });
  }

  #read(bytes: Buffer): void {
    let start = 0;
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, start)) {
      const text = Buffer.concat([...this.#unfinished, bytes.subarray(start, end)]).toString();
      this.#unfinished = [];
      start = end + 1;
      this.#receive(JSON.parse(text) as Message);
    }
    if (start < bytes.length) this.#unfinished.push(bytes.subarray(start));
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const command = this.#pending.get(message.id);
      this.#pending.delete(message.id);
      if (message.error) this.#refuse(command, message.error);
      else command?.resolve(message.result as never);
    } else if (message.method) {
      const session = message.sessionId ? this.session(message.sessionId) : this.browser;
      session.emit(message.method, ...([message.params ?? {}] as never));
      if (message.method === 'Target.detachedFromTarget') {
        this.#detach((message.params as { sessionId: string }).sessionId);
      }
    }
  }

  #refuse(command: PendingCommand | undefined, error: Refusal): void {
    const refusal = `${command?.method}: ${error.message}`;
    if (isMisunderstood(error)) this.browser.emit('misunderstood', refusal);
    command?.reject(new Error(refusal));
  }

  #detach(sessionId: string): void {
    const session = this.#sessions.get(sessionId);
    this.#sessions.delete(sessionId);
    this.refusePending(sessionId);
    session?.emit('detached');
  }

  #close(): void {
    if (this.#closed) return;
    this.#closed = true;
    // First: that its windows close says less than that it has ended
    this.browser.emit('detached');
    for (const id of [...this.#sessions.keys()]) this.#detach(id);
    this.refusePending(undefined);
  }

  refusePending(sessionId: string | undefined): void {
    for (const [id, command] of this.#pending) {
      if (command.sessionId !== sessionId) continue;
      this.#pending.delete(id);
      command.reject(
        new Error(`${command.method}: ${sessionId ? 'the page has gone' : 'the browser has ended'}`),
      );
    }
  }
}

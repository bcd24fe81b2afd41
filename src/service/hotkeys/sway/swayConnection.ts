import { EventEmitter } from 'node:events';
import { connect, type Socket } from 'node:net';
import type { Logger } from '../../../shared/logger.ts';

const MAGIC = 'i3-ipc';
const HEAD = MAGIC.length + 8;
const MESSAGES = { command: 0, subscribe: 2 } as const;
const EVENTS = { workspace: 0x80000000, binding: 0x80000005 } as const;

interface SwayEvents {
  /** The command of every binding that was pressed or let go, those of the user's own too. */
  pressed: [command: string];
  /** The user's configuration was read anew. What was bound from outside is gone. */
  reloaded: [];
}

/** The running compositor's own door: commands go in, and the keys that were bound through it come out. */
export class SwayConnection extends EventEmitter<SwayEvents> {
  readonly #socket: Socket;
  readonly #replies: Array<(reply: string) => void> = [];
  #received = Buffer.alloc(0);

  private constructor(socket: Socket) {
    super();
    this.#socket = socket;
    socket.on('data', (piece) => this.#read(piece));
    // Nobody answers any more
    socket.on('close', () => {
      for (const reply of this.#replies.splice(0)) reply('[]');
    });
  }

  static async open(path: string, logger: Logger): Promise<SwayConnection> {
    const socket = connect(path);
    await new Promise<void>((resolve, reject) => socket.once('connect', resolve).once('error', reject));
    socket.on('error', (error) => logger.warn('Sway no longer answers', { error: String(error) }, 'hotkey'));
    const connection = new SwayConnection(socket);
    await connection.#ask('subscribe', JSON.stringify(Object.keys(EVENTS)));
    return connection;
  }

  /** Answers whether all of them were obeyed. */
  async run(commands: readonly string[]): Promise<boolean> {
    const answer = await this.#ask('command', commands.join('; '));
    const outcomes = JSON.parse(answer) as Array<{ success: boolean }>;
    return outcomes.length > 0 && outcomes.every(({ success }) => success);
  }

  stop(): void {
    this.#socket.destroy();
  }

  #ask(message: keyof typeof MESSAGES, text: string): Promise<string> {
    if (this.#socket.destroyed) return Promise.resolve('[]');
    const payload = Buffer.from(text);
    const head = Buffer.alloc(HEAD);
    head.write(MAGIC);
    head.writeUInt32LE(payload.length, MAGIC.length);
    head.writeUInt32LE(MESSAGES[message], MAGIC.length + 4);
    this.#socket.write(Buffer.concat([head, payload]));
    return new Promise((resolve) => this.#replies.push(resolve));
  }

  #read(piece: Buffer): void {
    this.#received = Buffer.concat([this.#received, piece]);
    while (this.#received.length >= HEAD) {
      const end = HEAD + this.#received.readUInt32LE(MAGIC.length);
      if (this.#received.length < end) return;
      const type = this.#received.readUInt32LE(MAGIC.length + 4);
      const text = this.#received.toString('utf8', HEAD, end);
      this.#received = this.#received.subarray(end);
      if (type === EVENTS.binding) this.emit('pressed', JSON.parse(text).binding.command);
      else if (type === EVENTS.workspace) {
        if (JSON.parse(text).change === 'reload') this.emit('reloaded');
      } else this.#replies.shift()?.(text);
    }
  }
}

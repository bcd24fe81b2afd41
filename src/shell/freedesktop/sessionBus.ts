import type { Message, MessageBus, Variant } from '@jellybrick/dbus-next';
import { answerWithin } from '../../shared/async/answerWithin.ts';

type Library = typeof import('@jellybrick/dbus-next');

export interface Call {
  destination: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
  body?: unknown[];
}
/** An object that other programs call. Each method answers its values, by the signature beside it. */
export interface ServedObject {
  interface: string;
  properties: Readonly<Record<string, () => Variant>>;
  methods: Readonly<Record<string, { answers: string; run(...values: never[]): unknown[] }>>;
}

export interface BusOptions {
  /** Where the bus of another session than this process's listens. */
  address?: string;
  /** Hears of every failure of the connection, also long after it was made. */
  log?(failure: unknown): void;
}

const DAEMON = 'org.freedesktop.DBus';
const PROPERTIES = 'org.freedesktop.DBus.Properties';
const CONNECTION_MS = 2000;
const CALL_MS = 5000;
const QUEUED = 2;
const LATE = Symbol('late');

/** The bus on which the programs of one desktop session talk. */
export class SessionBus {
  readonly #library: Library;
  readonly #bus: MessageBus;
  readonly #log: BusOptions['log'];

  private constructor(library: Library, bus: MessageBus, log: BusOptions['log']) {
    this.#library = library;
    this.#bus = bus;
    this.#log = log;
  }

  /** Null where no bus runs. The library is loaded with the first use: most starts of the program need no bus. */
  static async connect({ address, log }: BusOptions = {}): Promise<SessionBus | null> {
    const library = await import('@jellybrick/dbus-next');
    const bus = library.sessionBus(address === undefined ? {} : { busAddress: address });
    const connected = new Promise<SessionBus | null>((resolve) => {
      bus.once('connect', () => resolve(new SessionBus(library, bus, log)));
      // stays for good: an error that nobody hears would end the process
      bus.on('error' as 'connect', (failure?: unknown) => {
        log?.(failure);
        resolve(null);
      });
    });
    const made = await answerWithin(connected, CONNECTION_MS, null);
    if (!made) bus.disconnect();
    return made;
  }

  get name(): string {
    return this.#bus.name ?? '';
  }

  variant(signature: string, value: unknown): Variant {
    return new this.#library.Variant(signature, value);
  }

  /** A program that does not answer in time counts as one that refuses; `null` waits for as long as it takes. */
  async call(call: Call, milliseconds: number | null = CALL_MS): Promise<unknown[]> {
    const answer = this.#bus.call(new this.#library.Message(call));
    const reply = await (milliseconds === null ? answer : answerWithin(answer, milliseconds, LATE));
    if (reply === LATE) throw new Error(`${call.destination} did not answer ${call.member}`);
    return reply?.body ?? [];
  }

  emit(path: string, interfaceName: string, member: string, signature = '', body: unknown[] = []): void {
    this.#send(this.#library.Message.newSignal(path, interfaceName, member, signature, body));
  }

  /** Calls back for a signal that other programs send. Answers how to stop. */
  async listen(
    interfaceName: string,
    member: string,
    run: (signal: Message) => void,
    from: { sender?: string; path?: string } = {},
  ): Promise<() => void> {
    const listener = (message: Message) => {
      if (message.interface !== interfaceName || message.member !== member) return;
      if (from.path === undefined || message.path === from.path) run(message);
    };
    const rule = Object.entries({ type: 'signal', interface: interfaceName, member, ...from })
      .map(([name, value]) => `${name}='${value}'`)
      .join();
    this.#bus.on('message', listener);
    const stop = () => {
      this.#bus.off('message', listener);
      this.#askDaemon('RemoveMatch', 's', rule).catch(() => undefined);
    };
    try {
      await this.#askDaemon('AddMatch', 's', rule);
    } catch (failure) {
      stop();
      throw failure;
    }
    return stop;
  }

  /** Lets others call us by a name. False: another process has it, and we get it when that one ends. */
  async requestName(name: string): Promise<boolean> {
    const [outcome] = await this.#askDaemon('RequestName', 'su', name, 0);
    return outcome !== QUEUED;
  }

  serve(path: string, object: ServedObject): void {
    this.#bus.addMethodHandler((message) => {
      if (message.path !== path) return false;
      const answer =
        message.interface === PROPERTIES ? readProperties(object, message) : callMethod(object, message);
      if (!answer) return false;
      this.#send(this.#library.Message.newMethodReturn(message, answer.signature, answer.body));
      return true;
    });
  }

  stop(): void {
    this.#bus.disconnect();
  }

  /** Once the connection has ended nobody is left to hear it, and the library throws. */
  #send(message: Message): void {
    try {
      this.#bus.send(message);
    } catch (failure) {
      this.#log?.(failure);
    }
  }

  #askDaemon(member: string, signature: string, ...body: unknown[]): Promise<unknown[]> {
    const path = '/org/freedesktop/DBus';
    return this.call({ destination: DAEMON, path, interface: DAEMON, member, signature, body });
  }
}

interface Answer {
  signature: string;
  body: unknown[];
}

function callMethod(object: ServedObject, message: Message): Answer | null {
  const method = object.methods[message.member];
  if (message.interface !== object.interface || !method) return null;
  return { signature: method.answers, body: method.run(...(message.body as never[])) };
}

function readProperties(object: ServedObject, { member, body }: Message): Answer | null {
  const [interfaceName, name] = body;
  if (interfaceName !== object.interface) return null;
  if (member === 'GetAll') {
    const values = Object.entries(object.properties).map(([key, read]) => [key, read()]);
    return { signature: 'a{sv}', body: [Object.fromEntries(values)] };
  }
  const read = member === 'Get' ? object.properties[String(name)] : undefined;
  return read ? { signature: 'v', body: [read()] } : null;
}

/** Asks another program for one of its properties. Fails where nobody answers. */
export async function readProperty(
  bus: Pick<SessionBus, 'call'>,
  { destination, path, interface: owner }: Pick<Call, 'destination' | 'path' | 'interface'>,
  name: string,
  milliseconds?: number,
): Promise<unknown> {
  const get = { interface: PROPERTIES, member: 'Get', signature: 'ss', body: [owner, name] };
  const [answer] = await bus.call({ destination, path, ...get }, milliseconds);
  return Object(answer).value;
}

/** A text may wait for it. */
const ANSWER_MS = 500;

/** Whether the user has told his desktop to read the screen out. */
export async function hasScreenReader(bus: Pick<SessionBus, 'call'>): Promise<boolean> {
  const status = { destination: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Status' };
  return (await readProperty(bus, status, 'ScreenReaderEnabled', ANSWER_MS)) === true;
}

/** One question over a connection of its own. Undefined where nobody answers. */
export async function askOnce<Answer>(
  question: (bus: SessionBus) => Promise<Answer>,
): Promise<Answer | undefined> {
  const bus = await SessionBus.connect();
  try {
    return bus ? await question(bus) : undefined;
  } catch {
    return undefined;
  } finally {
    bus?.stop();
  }
}

import type { Message, MessageBus, Variant } from '@jellybrick/dbus-next';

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

const PROPERTIES = 'org.freedesktop.DBus.Properties';
const CONNECTION_MS = 2000;

/** The bus on which the programs of one desktop session talk. */
export class SessionBus {
  readonly #library: Library;
  readonly #bus: MessageBus;

  private constructor(library: Library, bus: MessageBus) {
    this.#library = library;
    this.#bus = bus;
  }

  /** Null where no bus runs. The library is loaded with the first use: most starts of the program need no bus. */
  static async connect(): Promise<SessionBus | null> {
    const library = await import('@jellybrick/dbus-next');
    const bus = library.sessionBus();
    return new Promise((resolve) => {
      const late = setTimeout(() => resolve(null), CONNECTION_MS);
      bus.once('connect', () => {
        clearTimeout(late);
        resolve(new SessionBus(library, bus));
      });
      // stays for good: an error that nobody hears would end the process
      bus.on('error' as 'connect', () => {
        clearTimeout(late);
        resolve(null);
      });
    });
  }

  get name(): string {
    return this.#bus.name ?? '';
  }

  variant(signature: string, value: unknown): Variant {
    return new this.#library.Variant(signature, value);
  }

  async call(call: Call): Promise<unknown[]> {
    return (await this.#bus.call(new this.#library.Message(call)))?.body ?? [];
  }

  emit(path: string, interfaceName: string, member: string, signature = '', body: unknown[] = []): void {
    this.#bus.send(this.#library.Message.newSignal(path, interfaceName, member, signature, body));
  }

  /** Calls back for a signal that other programs send. Answers how to stop. */
  async listen(interfaceName: string, member: string, run: (signal: Message) => void): Promise<() => void> {
    const listener = (message: Message) => {
      if (message.interface === interfaceName && message.member === member) run(message);
    };
    this.#bus.on('message', listener);
    await this.call({
      destination: 'org.freedesktop.DBus',
      path: '/org/freedesktop/DBus',
      interface: 'org.freedesktop.DBus',
      member: 'AddMatch',
      signature: 's',
      body: [`type='signal',interface='${interfaceName}',member='${member}'`],
    });
    return () => this.#bus.off('message', listener);
  }

  serve(path: string, object: ServedObject): void {
    this.#bus.addMethodHandler((message) => {
      if (message.path !== path) return false;
      const answer =
        message.interface === PROPERTIES ? readProperties(object, message) : callMethod(object, message);
      if (!answer) return false;
      this.#bus.send(this.#library.Message.newMethodReturn(message, answer.signature, answer.body));
      return true;
    });
  }

  stop(): void {
    this.#bus.disconnect();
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

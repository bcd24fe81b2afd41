/// <reference lib="es2026.typedarrays" />
import { cutIntoPieces, PieceJoiner } from '../../shared/bridge/pieces.ts';
import {
  type PageMessage,
  readyEvent,
  type ServiceMessage,
  toPageEvent,
  toServiceEvent,
} from '../../shared/bridge/port.ts';
import { createWire } from '../../shared/bridge/wire.ts';
import { codedError } from '../../shared/codedError.ts';

type Listener = (values: unknown[]) => void;
type ServicePush = Extract<ServiceMessage, { values: unknown[] }>;
interface Waiting {
  resolve(answer: unknown): void;
  reject(failure: Error): void;
}

export const pageWire = createWire({
  encode: (bytes) => bytes.toBase64(),
  decode: (text) => Uint8Array.fromBase64(text),
});

/** The only place where a page touches the transport. */
export class PagePort {
  /** An answer meant for the document before this one finds no request under its id here. */
  readonly #documentId = Math.random().toString(36).slice(2);
  readonly #waiting = new Map<string, Waiting>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #joiner = new PieceJoiner();
  /** What was pushed to a view that does not listen yet. */
  #held: ServicePush[] | null = null;
  #requests = 0;
  #longTexts = 0;

  constructor() {
    document.addEventListener(toPageEvent, (event) => {
      const text = this.#joiner.add((event as CustomEvent<string>).detail);
      if (text !== null) this.#receive(pageWire.fromText(text) as ServiceMessage);
    });
    document.dispatchEvent(new CustomEvent(readyEvent));
  }

  request(channel: string, values: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = `${this.#documentId}.${++this.#requests}`;
      this.#waiting.set(id, { resolve, reject });
      this.#post({ id, channel, values });
    });
  }

  send(channel: string, values: unknown[]): void {
    this.#post({ channel, values });
  }

  /** Answers the end of this one subscription. */
  listen(channel: string, listener: Listener): () => void {
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(listener));
    return () => {
      listeners.delete(listener);
    };
  }

  /** Keeps all pushes for a view that is still to come. Answers what hands them over, in their order. */
  holdPushes(): () => void {
    const held: ServicePush[] = [];
    this.#held = held;
    return () => {
      this.#held = null;
      for (const push of held) this.#hear(push);
    };
  }

  #post(message: PageMessage): void {
    for (const detail of cutIntoPieces(pageWire.toText(message), ++this.#longTexts)) {
      document.dispatchEvent(new CustomEvent(toServiceEvent, { detail }));
    }
  }

  #receive(message: ServiceMessage): void {
    if ('channel' in message) {
      if (this.#held) this.#held.push(message);
      else this.#hear(message);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if ('failure' in message) waiting?.reject(codedError(message.failure.message, message.failure));
    else waiting?.resolve(message.answer);
  }

  #hear({ channel, values }: ServicePush): void {
    for (const listener of [...(this.#listeners.get(channel) ?? [])]) {
      // A listener that throws must not keep the push from the others.
      try {
        listener(values);
      } catch (failure) {
        reportError(failure);
      }
    }
  }
}

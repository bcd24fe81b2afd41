/*
 * Carries messages between the service and its windows as text. `post` encodes a message, cuts it
 * into pieces and sends these in order to each living window. `listen` goes the other way: it
 * joins pieces, decodes the whole, checks its shape and hands it on.
 */
import { cutIntoPieces, PieceJoiner } from '../../../shared/bridge/pieces.ts';
import type { PageMessage, ServiceMessage } from '../../../shared/bridge/port.ts';
import { createWire } from '../../../shared/bridge/wire.ts';
import type { ShellWindow } from '../../../shell/index.ts';

const wire = createWire({
  // The bytes may be a view of a larger buffer, so offset and length go along; without them the
  // whole buffer would be encoded.
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: (text) => Buffer.from(text, 'base64'),
});

/**
 * Goes up with each post that finds a living window, so `cutIntoPieces` gets a new number for each
 * text.
 */
let longTexts = 0;

/** Hands one message to each window that still lives; it is put into words only once. */
export function post(windows: readonly ShellWindow[], message: ServiceMessage): void {
  const alive = windows.filter((window) => !window.destroyed);
  if (alive.length === 0) return;
  const pieces = cutIntoPieces(wire.toText(message), ++longTexts);
  for (const window of alive) for (const piece of pieces) window.post(piece);
}

function isPageMessage(value: unknown): value is PageMessage {
  if (typeof value !== 'object' || value === null) return false;
  const { channel, values, id } = value as Partial<PageMessage>;
  // Only the envelope is checked: neither the channel's name nor the types inside `values` are
  // looked at.
  return typeof channel === 'string' && Array.isArray(values) && (id === undefined || typeof id === 'string');
}

/** Hears what a window's pages send. A text that is no message fails loudly in `refuse`. */
export function listen(
  window: ShellWindow,
  hear: (message: PageMessage) => void,
  refuse: (reason: unknown) => void,
): void {
  const joiner = new PieceJoiner();
  // A new document will not send the rest of a text that the one before it began, so a half-joined
  // text is dropped.
  window.on('document-start', () => joiner.clear());
  window.on('message', (text) => {
    try {
      const whole = joiner.add(text);
      if (whole === null) return;
      const message = wire.fromText(whole);
      if (!isPageMessage(message)) throw new Error('Not a message of the bridge');
      // Stands inside the `try`, so what `hear` throws reaches `refuse` as well; a promise that it
      // rejects does not.
      hear(message);
    } catch (reason) {
      refuse(reason);
    }
  });
}

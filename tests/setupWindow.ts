/// <reference lib="es2026.typedarrays" />
import { cleanup, configure } from '@testing-library/react';
import { afterAll, afterEach } from 'vitest';

// A text editor looks at its page once more within this time after a change, also when the last test is over
const EDITOR_RESTS_MS = 60;
// Tests may put a clock of their own in its place
const later = setTimeout;

afterEach(cleanup);
afterAll(() => new Promise<void>((resolve) => void later(resolve, EDITOR_RESTS_MS)));
configure({ asyncUtilTimeout: 30_000 });

// The browser has these, the Node version that runs the tests does not.
Uint8Array.prototype.toBase64 ??= function (this: Uint8Array) {
  return Buffer.from(this.buffer, this.byteOffset, this.byteLength).toString('base64');
};
Uint8Array.fromBase64 ??= (text: string) => new Uint8Array(Buffer.from(text, 'base64'));

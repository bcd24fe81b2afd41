/// <reference lib="es2026.typedarrays" />
import { cleanup, configure } from '@testing-library/react';
import { afterEach } from 'vitest';

afterEach(cleanup);
configure({ asyncUtilTimeout: 10_000 });

// The browser has these, the Node version that runs the tests does not.
Uint8Array.prototype.toBase64 ??= function (this: Uint8Array) {
  return Buffer.from(this.buffer, this.byteOffset, this.byteLength).toString('base64');
};
Uint8Array.fromBase64 ??= (text: string) => new Uint8Array(Buffer.from(text, 'base64'));

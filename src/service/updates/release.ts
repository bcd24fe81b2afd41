import { type KeyObject, verify } from 'node:crypto';

/**
 * What the feed offers, in a file that ends with the maker's signature of all the lines above it:
 *
 *     version: 1.2.3
 *     path: Orvane-1.2.3.AppImage
 *     size: 104857600
 *     sha512: <hexadecimal>
 *     signature: <Ed25519, Base64>
 */
export interface Release {
  readonly version: string;
  /** Relative to the feed. */
  readonly path: string;
  readonly size: number;
  readonly sha512: string;
}

/** Fails for a text that the key's owner has not signed. */
export function readRelease(text: string, publicKey: KeyObject): Release {
  const [signed = '', signature = ''] = text.split(/^signature: /m);
  if (!verify(null, Buffer.from(signed), publicKey, Buffer.from(signature, 'base64'))) {
    throw new Error('The release does not carry the signature of its maker');
  }
  const { version, path, size, sha512 } = Object.fromEntries(
    Array.from(signed.matchAll(/^(\w+): (.+)$/gm), ([, name, value]) => [name, value]),
  );
  if (!version || !path || !sha512 || !Number(size)) throw new Error('The release is not fully described');
  return { version, path, size: Number(size), sha512 };
}

import { createPublicKey, type KeyObject } from 'node:crypto';
import { attempt } from '../../shared/attempt.ts';
import { type Environment, readBrandEnv } from '../../shared/brand.ts';
import { bundledEnvPaths, readBundledEnv } from '../core/environment/bundledEnv.ts';
import { trustedAddress } from '../core/environment/trustedAddress.ts';

/** Where releases come from. The build decides whether there is such a place: the source tree names none. */
export interface UpdateConfig {
  /** The folder of the channel, with its closing slash. */
  readonly feedUrl: string;
  /** Proves who has made a release. */
  readonly publicKey: KeyObject;
}

const DEFAULT_CHANNEL = 'latest';
const CHANNEL = /^[a-z0-9][a-z0-9-]{0,31}$/;

const readPublicKey = (base64: string): KeyObject | null =>
  attempt(() => createPublicKey({ key: Buffer.from(base64, 'base64'), format: 'der', type: 'spki' }), null);

/** Null without an address and a key, and when one of the values makes no sense. */
export function resolveUpdateConfig(env: Environment, bundledEnv: Environment = {}): UpdateConfig | null {
  const read = (suffix: string) =>
    (readBrandEnv(suffix, env) ?? readBrandEnv(suffix, bundledEnv) ?? '').trim();
  const root = trustedAddress(read('UPDATE_URL'));
  const channel = read('UPDATE_CHANNEL') || DEFAULT_CHANNEL;
  const publicKey = root && CHANNEL.test(channel) && readPublicKey(read('UPDATE_PUBLIC_KEY'));
  return publicKey ? { feedUrl: `${root}/${channel}/`, publicKey } : null;
}

export const loadUpdateConfig = (): UpdateConfig | null =>
  resolveUpdateConfig(process.env, readBundledEnv(bundledEnvPaths()));

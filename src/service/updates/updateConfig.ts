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

const DEFAULT_UPDATE_CHANNEL = 'latest';
const CHANNEL = /^[a-z0-9][a-z0-9-]{0,31}$/;

/** Null for a text that is no folder of the feed. */
function normalizeUpdateChannel(text: string): string | null {
  const channel = text || DEFAULT_UPDATE_CHANNEL;
  return CHANNEL.test(channel) ? channel : null;
}

const buildFeedUrl = (root: string | null, channel: string | null): string | null =>
  root && channel && `${root}/${channel}/`;

const readPublicKey = (base64: string): KeyObject | null =>
  attempt(() => createPublicKey({ key: Buffer.from(base64, 'base64'), format: 'der', type: 'spki' }), null);

/** Null without an address and a key, and when one of the values makes no sense. */
export function resolveUpdateConfig(env: Environment, bundledEnv: Environment = {}): UpdateConfig | null {
  const read = (suffix: string) =>
    (readBrandEnv(suffix, env) ?? readBrandEnv(suffix, bundledEnv) ?? '').trim();
  const channel = normalizeUpdateChannel(read('UPDATE_CHANNEL'));
  const feedUrl = buildFeedUrl(trustedAddress(read('UPDATE_URL')), channel);
  const publicKey = readPublicKey(read('UPDATE_PUBLIC_KEY'));
  return feedUrl && publicKey ? { feedUrl, publicKey } : null;
}

export const loadUpdateConfig = (): UpdateConfig | null =>
  resolveUpdateConfig(process.env, readBundledEnv(bundledEnvPaths()));

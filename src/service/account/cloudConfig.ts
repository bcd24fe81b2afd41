import type { Environment } from '../../shared/brand.ts';
import { bundledEnvPaths, readBundledEnv } from '../core/environment/bundledEnv.ts';
import { trustedAddress } from '../core/environment/trustedAddress.ts';

/** Null switches an address off. There is no account without both. */
export interface CloudConfig {
  apiBaseUrl: string | null;
  /** The site with the pages for people: sign-in, account, team. */
  authBaseUrl: string | null;
}

/** An unsafe value switches the address off, so that a bad override never sends the device token elsewhere. */
export function resolveCloudConfig(env: Environment, bundledEnv: Environment): CloudConfig {
  const address = (key: string, buildKey: string) =>
    trustedAddress((env[key] || bundledEnv[key] || env[buildKey] || bundledEnv[buildKey] || '').trim());
  return {
    apiBaseUrl: address('ORVANE_API_URL', 'ORVANE_BUILD_API_URL'),
    authBaseUrl: address('ORVANE_AUTH_URL', 'ORVANE_BUILD_AUTH_URL'),
  };
}

export const loadCloudConfig = (): CloudConfig =>
  resolveCloudConfig(process.env, readBundledEnv(bundledEnvPaths()));

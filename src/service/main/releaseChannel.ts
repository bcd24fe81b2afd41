import { homedir } from 'node:os';
import { join } from 'node:path';
import { type Environment, PRODUCT_NAME, readBrandEnv } from '../../shared/brand.ts';

const BASE_WINDOWS_APP_ID = 'ai.marrowfin.orvane';
const VALID_CHANNELS = ['development', 'staging', 'production'] as const;
type AppChannel = (typeof VALID_CHANNELS)[number];

/** A value that names no channel is ignored. `fromSource`: the service runs from its sources, not from a build. */
export function resolveAppChannel(env: Environment, fromSource: boolean): AppChannel {
  const wanted = readBrandEnv('CHANNEL', env)?.trim().toLowerCase();
  const inferred = fromSource || env.NODE_ENV === 'development' ? 'development' : 'production';
  return VALID_CHANNELS.find((channel) => channel === wanted) ?? inferred;
}

/** Under which macOS and Windows know the application: each channel is one of its own to them. */
export const applicationIdOf = (channel: AppChannel): string =>
  channel === 'production' ? BASE_WINDOWS_APP_ID : `${BASE_WINDOWS_APP_ID}.${channel}`;

function applicationDataFolder(env: Environment, platform: NodeJS.Platform): string {
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming');
  return env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** Each channel keeps its own settings, database and lock, so they run side by side. */
export function userDataFolder(
  channel: AppChannel,
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): string {
  const name = channel === 'production' ? PRODUCT_NAME : `${PRODUCT_NAME}-${channel}`;
  return join(applicationDataFolder(env, platform), name);
}

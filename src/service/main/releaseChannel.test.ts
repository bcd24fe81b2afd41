import { expect, it } from 'vitest';
import { resolveAppChannel, userDataFolder } from './releaseChannel.ts';

it.each([
  [{ ORVANE_CHANNEL: ' Staging ' }, true, 'staging'],
  [{ ORVANE_CHANNEL: 'beta' }, false, 'production'],
  [{ ORVANE_CHANNEL: 'beta' }, true, 'development'],
  [{ ORVANE_CHANNEL: '', NODE_ENV: 'development' }, false, 'development'],
  [{}, false, 'production'],
] as const)('%j, from source %s: %s', (env, fromSource, channel) => {
  expect(resolveAppChannel(env, fromSource)).toBe(channel);
});

it('gives each channel a folder of its own', () => {
  const env = { XDG_CONFIG_HOME: '/c' };
  expect([userDataFolder('production', env, 'linux'), userDataFolder('staging', env, 'linux')]).toEqual([
    '/c/Orvane',
    '/c/Orvane-staging',
  ]);
});

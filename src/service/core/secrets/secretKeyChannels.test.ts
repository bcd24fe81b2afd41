import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { EnvironmentManager } from '../environment/environmentManager.ts';
import { fakeHub } from '../hub/testing/fakeHub.ts';
import { SecretCrypto } from './secretCrypto.ts';
import { registerSecretKeyChannels } from './secretKeyChannels.ts';

let userData: string;
/**
 * Lives outside `start`, so that a second start can open what the first one sealed.
 */
let item: string | null;

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-keys-'));
  item = null;
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

/** A start of the service, with windows that call before the keychain has answered. */
function start() {
  const keychain = {
    read: async () => item,
    write: async (value: string) => {
      item = value;
    },
  };
  const logger = silentLogger;
  const crypto = new SecretCrypto({ userData, logger, keychain });
  const environment = new EnvironmentManager({ userData, crypto, logger, env: {} });
  const { hub, call } = fakeHub();
  registerSecretKeyChannels(hub, environment);
  return { environment, call };
}

it('keeps what a window saves or copies while the stored keys are still being opened', async () => {
  const first = start();
  await first.call('saveGroqKey', 'old');
  await first.call('saveCleanupCustomKey', 'own server');
  await first.call('saveCortiClientId', 'old');
  // `SecretKeyStore.save` only begins the write, so the files must be finished before the next
  // start reads them.
  await first.environment.idle();

  const { environment, call } = start();
  // Nothing awaits `init` first. An 'old' opened after its save would replace 'new', and a copy
  // made too early would find no key to copy.
  await Promise.all([
    call('saveGroqKey', 'new'),
    call('saveCortiClientId', 'new'),
    call('copySecretKey', 'cleanup-custom', 'dictation-agent-custom'),
  ]);
  const keysOf = (manager: EnvironmentManager) => [
    manager.getGroqKey(),
    manager.getCortiClientId(),
    manager.getDictationAgentCustomKey(),
  ];
  expect(keysOf(environment)).toEqual(['new', 'new', 'own server']);
  await environment.idle();
  const next = start().environment;
  await next.init();
  expect(keysOf(next)).toEqual(keysOf(environment));
});

it('copies only between servers of the user', async () => {
  const { environment, call } = start();
  await call('saveGroqKey', 'gsk');
  expect(await call('copySecretKey', 'groq', 'cleanup-custom')).toMatchObject({ code: 'COPY_NOT_ALLOWED' });
  // This pair breaks both rules; the check for the same slot comes first and decides the code.
  expect(await call('copySecretKey', 'groq', 'groq')).toMatchObject({ code: 'INVALID_SLOT' });
  await environment.idle();
});

import { expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { EnvironmentManager } from '../../core/environment/environmentManager.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { registerPreferenceChannels } from './preferenceChannels.ts';

it.each([
  [false, ['whisper', 'parakeet', 'llama']],
  [true, ['llama']],
])('stops the servers that dictation does not need, while a meeting runs: %s', (isRunning, expected) => {
  const { hub, call } = fakeHub();
  const stopped: string[] = [];
  const server = (name: string) => ({ stopServerUnlessInUse: async () => void stopped.push(name) });
  registerPreferenceChannels(hub, {
    environment: { syncStartupEnv: () => undefined } as unknown as EnvironmentManager,
    logger: silentLogger,
    servers: { whisper: server('whisper'), parakeet: server('parakeet'), llama: server('llama') },
    isMeetingRunning: () => isRunning,
    refreshLocalizedUi: () => undefined,
  });
  call('syncStartupPreferences', { useLocalWhisper: false });
  expect(stopped).toEqual(expected);
});

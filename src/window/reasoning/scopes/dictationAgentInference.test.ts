import { expect, it } from 'vitest';
import { getSettings, type SettingsFields } from '../../settings/index.ts';
import { resolveChatStreamingInference, resolveDictationAgentInference } from './dictationAgentInference.ts';

const settingsWith = (chosen: Partial<SettingsFields>): SettingsFields => ({
  ...getSettings(),
  dictationAgentMode: 'providers',
  dictationAgentModel: 'model',
  dictationAgentCloudBaseUrl: 'https://custom.test',
  dictationAgentRemoteUrl: 'http://10.0.0.2',
  dictationAgentCustomApiKey: 'agent key',
  ...chosen,
});

it.each<[Partial<SettingsFields>, boolean, object]>([
  [{ dictationAgentProvider: 'qwen' }, false, {}],
  [{ dictationAgentProvider: 'openrouter' }, true, { provider: 'openrouter' }],
  [
    { dictationAgentProvider: 'custom' },
    true,
    { provider: 'custom', baseUrl: 'https://custom.test', customApiKey: 'agent key' },
  ],
  [{ dictationAgentMode: 'local', dictationAgentProvider: 'openai' }, true, { provider: 'local' }],
  [
    { dictationAgentMode: 'self-hosted', dictationAgentModel: '' },
    true,
    { lanUrl: 'http://10.0.0.2', customApiKey: 'agent key' },
  ],
  [{ dictationAgentMode: 'self-hosted', dictationAgentRemoteUrl: ' ' }, false, {}],
  [{ dictationAgentProvider: 'openai', useDictationAgent: false }, false, { provider: 'openai' }],
])("resolves the assistant's model from %o", (chosen, reachable, endpoint) => {
  const inference = resolveDictationAgentInference(settingsWith(chosen));
  expect([inference.reachable, inference.config]).toEqual([
    reachable,
    { inferenceScope: 'dictationAgent', disableThinking: true, ...endpoint },
  ]);
});

const SEEING = {
  dictationAgentProvider: 'custom',
  useDictationAgentVisionModel: true,
  dictationAgentVisionModel: 'eye',
};

it.each<[string, Partial<SettingsFields>, boolean, object]>([
  [
    "borrows the assistant's address with its key",
    {},
    true,
    { model: 'eye', cloudBaseUrl: 'https://custom.test', customApiKey: 'agent key' },
  ],
  [
    'takes no key to an address of its own',
    { dictationAgentVisionCloudBaseUrl: 'https://eye.test' },
    true,
    { customApiKey: undefined },
  ],
  [
    "takes no key from the assistant's other mode",
    { dictationAgentMode: 'self-hosted' },
    true,
    { customApiKey: undefined },
  ],
  [
    'is inert without a model of its own',
    { dictationAgentVisionModel: '' },
    false,
    { scope: 'dictationAgent' },
  ],
  [
    'drops the picture where it cannot be sent',
    { dictationAgentVisionProvider: 'groq' },
    false,
    { scope: 'dictationAgent' },
  ],
  ['plays no part in typed chats', { useDictationAgent: false }, false, { scope: 'chatIntelligence' }],
])('the model for pictures %s', (_what, chosen, attachScreenContext, config) => {
  const request = { inferenceScope: 'dictationAgent', hasScreenContext: true } as const;
  expect(resolveChatStreamingInference(settingsWith({ ...SEEING, ...chosen }), request)).toMatchObject({
    attachScreenContext,
    config,
  });
});

import { join } from 'node:path';
import { providerTestMembers } from '../../shared/bridge/cloudSpeech.ts';
import { only } from '../../shared/bridge/member.ts';
import { providerProxyMembers } from '../../shared/bridge/providerProxy.ts';
import { reasoningMembers } from '../../shared/bridge/reasoning.ts';
import type { Logger } from '../../shared/logger.ts';
import type { EnvironmentManager } from '../core/environment/environmentManager.ts';
import type { Hub } from '../core/hub/hub.ts';
import { type ProviderFetch, proxyFetch } from '../core/network/proxyFetch.ts';
import { CortiTokens } from './cortiTokens.ts';
import { CustomKeyBindings } from './customKeyBindings.ts';
import { ProviderKeys } from './providerKeys.ts';
import { ProviderProxy } from './providerProxy.ts';
import type { OrvaneCloudHooks } from './resolveRequest.ts';
import { registerSecretKeyChannels } from './secretKeyChannels.ts';
import { type AttestedClient, Tinfoil } from './tinfoil.ts';

export interface ProvidersNeeds {
  userData: string;
  hub: Hub;
  environment: EnvironmentManager;
  logger: Logger;
  orvaneCloud?: OrvaneCloudHooks;
  fetch?: ProviderFetch;
  loadAttestedClient?: () => Promise<AttestedClient>;
}

export type Providers = ReturnType<typeof createProviders>;

/** Holds the user's keys and lends them to requests, so that no page ever sees one. */
export function createProviders(needs: ProvidersNeeds) {
  const { userData, hub, environment, logger, orvaneCloud, fetch = proxyFetch } = needs;
  const bindings = new CustomKeyBindings(join(userData, 'custom-key-bindings.json'), logger);
  const keys = new ProviderKeys(environment, bindings);
  const corti = new CortiTokens(keys, fetch);
  const tinfoil = new Tinfoil(logger, needs.loadAttestedClient);
  const ways = { keys, fetch, tinfoilFetch: tinfoil.fetch };
  const proxy = new ProviderProxy({ ...ways, orvaneCloud, push: hub.push, logger });

  registerSecretKeyChannels(hub, keys, environment);
  hub.handle(providerProxyMembers, {
    providerProxyRequest: (window, payload) => proxy.request(window, payload),
    providerProxyAbort: (window, requestId) => proxy.abort(window, requestId),
  });
  hub.handle(providerTestMembers, {
    testProviderConnection: async (_window, form) => {
      const { testProviderConnection } = await import('./connectionTest.ts');
      return testProviderConnection(form, { ...ways, corti, env: process.env });
    },
  });
  hub.handle(only(reasoningMembers, 'getTinfoilChatModels'), {
    getTinfoilChatModels: () => tinfoil.chatModels(),
  });
  return { keys, corti, tinfoil, fetch, isAsked: () => proxy.isAsked, stop: () => bindings.idle() };
}

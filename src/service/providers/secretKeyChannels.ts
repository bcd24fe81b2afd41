/*
 * Connects the windows' key and environment channels to the key store and the environment manager.
 * Saving, status, hosts and copying go to the keys, the Corti client id and the saving of the
 * environment file to the manager. A refused copy is returned as a result, while unexpected errors
 * are thrown on.
 */
import { environmentMembers, secretKeyMembers } from '../../shared/bridge/secretKeys.ts';
import { SECRET_SLOTS, type SecretSlotRow } from '../../shared/config/secretSlots.ts';
import type { EnvironmentManager } from '../core/environment/environmentManager.ts';
import type { Hub } from '../core/hub/hub.ts';
import type { ProviderKeys } from './providerKeys.ts';
import { ProviderProxyError } from './providerProxyError.ts';

type SaveHandlers = Record<
  SecretSlotRow['save'],
  (window: unknown, key: string, address?: string) => Promise<{ success: true }>
>;

/** Windows hand keys in, copy them and ask where one is stored. They never get one back. */
export function registerSecretKeyChannels(
  hub: Hub,
  keys: ProviderKeys,
  environment: EnvironmentManager,
): void {
  // One handler for each row of the slot table. The slot is fixed by the channel called, so a
  // window passes just the key and perhaps an address.
  const saveHandlers = Object.fromEntries(
    SECRET_SLOTS.map(({ save, base }) => [
      save,
      (_window: unknown, key: unknown, address?: string) =>
        keys.save(base, key, address).then(() => ({ success: true })),
    ]),
  ) as SaveHandlers;

  hub.handle(secretKeyMembers, {
    ...saveHandlers,
    getSecretKeyStatus: () => keys.status(),
    getSecretKeyHosts: () => keys.hosts(),
    copySecretKey: async (_window, from, to) => {
      try {
        return { success: true, saved: await keys.copySecret(from, to) };
      } catch (refusal) {
        if (!(refusal instanceof ProviderProxyError)) throw refusal;
        // Two codes cross to the window. API_KEY_MISSING, for instance, arrives as
        // COPY_NOT_ALLOWED with its own message kept.
        const code = refusal.code === 'INVALID_SLOT' ? refusal.code : 'COPY_NOT_ALLOWED';
        return { success: false, error: refusal.message, code };
      }
    },
  });
  hub.handle(environmentMembers, {
    getCortiClientId: async () => {
      // Both client id handlers wait for this, so that neither works on an environment that is
      // still loading.
      await environment.init();
      return environment.getCortiClientId();
    },
    saveCortiClientId: async (_window, id) => {
      await environment.init();
      return environment.saveCortiClientId(id);
    },
    canKeepSecretKeys: () => environment.canKeepSecrets(),
    saveAllKeysToEnv: () => environment.saveAllKeysToEnvFile(),
  });
}

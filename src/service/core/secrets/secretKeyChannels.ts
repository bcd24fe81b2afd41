/*
 * Joins the calls of windows to the environment manager, which holds the keys. The save handlers
 * are built from the table of slots, one for each row, and registered together with those for
 * status and copying; the Corti client id has its handlers in a second group. Handlers may run at
 * the same time and before start-up is done, so those that read or change a single value await
 * `init` themselves.
 */
import { environmentMembers, secretKeyMembers } from '../../../shared/bridge/secretKeys.ts';
import { SECRET_SLOTS, type SecretSlot, type SecretSlotRow } from '../../../shared/config/secretSlots.ts';
import type { EnvironmentManager } from '../environment/environmentManager.ts';
import type { Hub } from '../hub/hub.ts';

/**
 * `Object.fromEntries` forgets the names of its entries; this type restores them, so that the
 * spread below still fits the members of the hub.
 */
type SaveHandlers = Record<
  SecretSlotRow['save'],
  (window: unknown, key: string) => Promise<{ success: true }>
>;

/**
 * A key made of blanks alone counts as not stored.
 */
const isStored = (environment: EnvironmentManager, slot: SecretSlotRow): boolean =>
  environment.getKey(slot.env).trim() !== '';

/**
 * Windows hand keys in, copy them and ask where one is stored. They never get one back, but for one provider's. All of
 * it waits until the stored keys are open, as one opened later would take the place of the new one.
 */
export function registerSecretKeyChannels(hub: Hub, environment: EnvironmentManager): void {
  const saveHandlers = Object.fromEntries(
    SECRET_SLOTS.map((slot) => [
      slot.save,
      async (_window: unknown, key: unknown) => {
        await environment.init();
        // Anything but a text becomes '', which `SecretKeyStore.save` treats as deleting the key.
        return environment.saveKey(slot.env, typeof key === 'string' ? key : '');
      },
    ]),
  ) as SaveHandlers;

  hub.handle(secretKeyMembers, {
    ...saveHandlers,
    getTinfoilKey: async () => {
      await environment.init();
      return environment.getTinfoilKey();
    },
    getSecretKeyStatus: async () => {
      await environment.init();
      const status = SECRET_SLOTS.map((slot) => [slot.base, isStored(environment, slot)]);
      return Object.fromEntries(status) as Record<SecretSlot, boolean>;
    },
    copySecretKey: async (_window, from, to) => {
      // A name that is in no row gives undefined here and is refused below, before anything waits
      // for the keychain.
      const [source, target] = [from, to].map((base) => SECRET_SLOTS.find((slot) => slot.base === base));
      if (!source || !target || source === target) {
        return { success: false, error: 'Unknown secret slot', code: 'INVALID_SLOT' };
      }
      if (!source.custom || !target.custom) {
        return { success: false, error: 'Only custom endpoint keys can be copied', code: 'COPY_NOT_ALLOWED' };
      }
      await environment.init();
      // An empty source is copied as well: the target loses its key, and the answer has `saved`
      // false beside `success` true.
      environment.saveKey(target.env, environment.getKey(source.env));
      return { success: true, saved: isStored(environment, source) };
    },
  });
  hub.handle(environmentMembers, {
    getCortiClientId: async () => {
      await environment.init();
      return environment.getCortiClientId();
    },
    saveCortiClientId: async (_window, id) => {
      await environment.init();
      return environment.saveCortiClientId(id);
    },
    saveAllKeysToEnv: () => environment.saveAllKeysToEnvFile(),
  });
}

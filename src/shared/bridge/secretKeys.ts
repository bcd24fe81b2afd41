import { SECRET_SLOTS, type SecretSlot, type SecretSlotRow, saveChannelOf } from '../config/secretSlots.ts';
import { type RequestMember, request, signal } from './member.ts';

type SaveKey = RequestMember<(key: string, address?: string) => { success: true }>;

/**
 * An empty key removes the stored one; the placeholder of a saved key changes nothing. Of an endpoint that the user set
 * up, the key comes with its address.
 */
const saveKeyMembers = Object.fromEntries(
  SECRET_SLOTS.map((slot): [string, SaveKey] => [slot.save, request({ channel: saveChannelOf(slot) })]),
) as Readonly<Record<SecretSlotRow['save'], SaveKey>>;

/** Keys go from the windows to the service and never back. */
export const secretKeyMembers = {
  ...saveKeyMembers,
  getSecretKeyStatus: request<() => Record<SecretSlot, boolean>>(),
  /** Of the keys that belong to one host alone. */
  getSecretKeyHosts: request<() => Partial<Record<SecretSlot, string>>>(),
  copySecretKey:
    request<
      (
        fromSlot: SecretSlot,
        toSlot: SecretSlot,
      ) =>
        | { success: true; saved: boolean }
        | { success: false; error: string; code: 'INVALID_SLOT' | 'COPY_NOT_ALLOWED' }
    >(),
};

export const environmentMembers = {
  /** No secret, so it can be read. */
  getCortiClientId: request<() => string>(),
  saveCortiClientId: request<(key: string) => { success: true }>(),
  /** False without a keychain: a key then lasts only until the application ends. */
  canKeepSecretKeys: request<() => boolean>(),
  /** Stored keys have come back that a closed keychain had kept. */
  onSecretKeysOpened: signal(),
  /** Writes the settings file now and answers its path. */
  saveAllKeysToEnv: request<() => { success: true; path: string }>(),
};

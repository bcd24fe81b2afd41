import type { Bridge } from '../../shared/bridge/index.ts';
import { type SecretSlot, savedKeyPlaceholder } from '../../shared/config/secretSlots.ts';

/** What stands for a key in a request. The field may still be empty right after the window's start. */
export async function resolveSavedKey(
  field: string,
  slot: SecretSlot,
  bridge: Pick<Bridge, 'getSecretKeyStatus'>,
): Promise<string> {
  if (field.trim()) return field.trim();
  const held = await bridge.getSecretKeyStatus().catch(() => null);
  return held?.[slot] ? savedKeyPlaceholder(slot) : '';
}

import { create } from 'zustand';
import { NewestRequest } from '../../../../shared/async/newestRequest.ts';
import { bridge } from '../../../bridge/index.ts';
import { connectionOf } from '../../../onboarding/providerForm.ts';
import type { SetupJob } from '../../../onboarding/steps.ts';
import { flushPendingSecretWrites, getSettings, providerHasKey } from '../../../settings/index.ts';

/** Whether a provider refuses the key that was last entered here, by its id. Null until it has answered. */
export const useRefusedKeys = create<Readonly<Record<string, boolean | null>>>(() => ({}));

const checks = new Map<string, NewestRequest>();

/** Has its provider look at a key that was just entered. Otherwise only the first dictation would tell that it is wrong. */
export async function checkKey(provider: string, job: SetupJob): Promise<void> {
  const check = checks.get(provider) ?? new NewestRequest();
  checks.set(provider, check);
  const isNewest = check.begin();
  useRefusedKeys.setState({ [provider]: null });
  await flushPendingSecretWrites();
  // Corti's second half may be still to come
  if (!providerHasKey(getSettings(), provider)) return;
  const form = { job, selfHosted: false, selectedProvider: provider, selectedModel: '', typed: {} };
  const connection = connectionOf({ ...form, baseUrl: '', customModel: '' }, getSettings());
  const answer = await bridge.testProviderConnection(connection).catch(() => null);
  if (isNewest()) useRefusedKeys.setState({ [provider]: answer?.errorCode === 'credentialsRejected' });
}

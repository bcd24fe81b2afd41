import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type { ProviderConnectionSettings } from '../../shared/bridge/cloudSpeech.ts';
import { bridge } from '../bridge/index.ts';
import { flushPendingSecretWrites } from '../settings/index.ts';

export type ConnectionTest =
  | { status: 'idle' | 'testing' }
  | { status: 'error'; message: string }
  /** `proven` has the address that answered, which may be longer than the typed one. */
  | { status: 'success'; proven: ProviderConnectionSettings };

const IDLE: ConnectionTest = { status: 'idle' };

/** A test counts for exactly the entries that it was made with. */
export function useConnectionTest(connection: ProviderConnectionSettings) {
  const { t } = useTranslation();
  const entries = JSON.stringify(connection);
  const [last, setLast] = useState({ entries, test: IDLE as ConnectionTest });
  const [runs] = useState(() => new NewestRequest());
  if (last.entries !== entries) setLast({ entries, test: IDLE });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the entries overtakes the running test
  useEffect(() => () => void runs.begin(), [runs, entries]);

  async function ask(): Promise<ConnectionTest> {
    await flushPendingSecretWrites();
    const answer = await bridge.testProviderConnection(connection).catch(() => null);
    if (answer?.success) {
      return { status: 'success', proven: { ...connection, baseUrl: answer.baseUrl ?? connection.baseUrl } };
    }
    const defaultValue = answer?.error || t('onboarding.rehaul.provider.connectionFailed');
    if (!answer?.errorCode) return { status: 'error', message: defaultValue };
    const values = { status: answer.status, defaultValue };
    return { status: 'error', message: t(`onboarding.rehaul.provider.errors.${answer.errorCode}`, values) };
  }

  async function run(): Promise<void> {
    const isNewest = runs.begin();
    setLast({ entries, test: { status: 'testing' } });
    const test = await ask();
    if (isNewest()) setLast({ entries, test });
  }
  return { test: last.test, run };
}

/*
 * Lets a view sign in to and disconnect Google and Microsoft calendar accounts through one hook.
 * The entry handed in from CALENDAR_PROVIDERS names the bridge calls, settings and setters, which
 * are looked up by these names. The list of accounts lives in the settings store and is changed
 * here only after the service reports success, while progress and problems belong to each use of
 * the hook.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type { IpcResult } from '../../shared/ipcResult.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { bridge } from '../bridge/index.ts';
import { getSettings, useSettingsStore } from '../settings/index.ts';
import { useToast } from '../ui/kit/toasts/index.ts';

/** The calendars that are reached by signing in to an account. */
export const CALENDAR_PROVIDERS = {
  google: {
    texts: 'integrations.googleCalendar',
    signIn: 'gcalStartOAuth',
    disconnect: 'gcalDisconnect',
    accounts: 'gcalAccounts',
    setAccounts: 'setGcalAccounts',
    primaryOnly: 'gcalPrimaryOnly',
    setPrimaryOnly: 'setGcalPrimaryOnly',
  },
  microsoft: {
    texts: 'integrations.microsoftCalendar',
    signIn: 'mcalStartOAuth',
    disconnect: 'mcalDisconnect',
    accounts: 'mcalAccounts',
    setAccounts: 'setMcalAccounts',
    primaryOnly: 'mcalPrimaryOnly',
    setPrimaryOnly: 'setMcalPrimaryOnly',
  },
} as const;

export type CalendarProvider = (typeof CALENDAR_PROVIDERS)[keyof typeof CALENDAR_PROVIDERS];

/**
 * Gives a rejected call the shape of a failed result, so that callers need only look at success.
 */
export const asFailure = (failure: unknown): IpcResult & { email?: string; reason?: string } => ({
  success: false,
  error: messageOf(failure),
});

/** Answers whether the calendar is gone. If not, the service still has access to it, and the user is told. */
export function useDisconnecting(): (request: Promise<IpcResult>) => Promise<boolean> {
  const { t } = useTranslation();
  const { toast } = useToast();
  return async (request) => {
    // The returned promise resolves to false for a rejected request as well, so callers need no
    // catch of their own.
    const { success, error } = await request.catch(asFailure);
    if (!success)
      toast({ title: t('integrations.disconnectFailed'), description: error, variant: 'destructive' });
    return success;
  };
}

export type CalendarAccounts = ReturnType<typeof useCalendarAccounts>;

export function useCalendarAccounts(provider: CalendarProvider) {
  const [isConnecting, setConnecting] = useState(false);
  // Created once and kept over renders, so that attempts begun in different renders are measured
  // against each other.
  const [signIns] = useState(() => new NewestRequest());
  const [leavingEmail, setLeavingEmail] = useState<string | null>(null);
  const [problem, setProblem] = useState<'failed' | 'notSetUp' | null>(null);
  const disconnecting = useDisconnecting();
  // Read when an answer arrives, as a push may have changed the list meanwhile
  const accountsBut = (email: string) =>
    getSettings()[provider.accounts].filter((other) => other.email !== email);

  return {
    accounts: useSettingsStore((settings) => settings[provider.accounts]),
    primaryOnly: useSettingsStore((settings) => settings[provider.primaryOnly]),
    setPrimaryOnly: getSettings()[provider.setPrimaryOnly],
    isConnecting,
    leavingEmail,
    problem,
    forgetProblem: () => setProblem(null),
    /** Once more where the browser's page was closed, of which nobody hears. Either page may then answer. */
    async connect(): Promise<void> {
      // If attempt A is followed by attempt B and A then fails, A returns without touching the
      // state, and the view goes on showing that B is connecting.
      const isNewest = signIns.begin();
      setConnecting(true);
      const { success, email, error, code } = await bridge[provider.signIn]().catch(asFailure);
      // A success counts even when it comes from an older attempt. Beginning another request here
      // makes the remaining attempts outdated, so one that fails afterwards cannot show a problem
      // over the connected account.
      if (success) signIns.begin();
      else if (!isNewest()) return;
      setConnecting(false);
      // The address is taken out before it is added, so signing in again leaves no duplicate: with
      // a and b in the list, a new sign-in to a gives b, a. A failure that mentions access_denied
      // ends the attempt without showing a problem.
      if (success && email) getSettings()[provider.setAccounts]([...accountsBut(email), { email }]);
      else if (code === 'CLIENT_ID_MISSING') setProblem('notSetUp');
      else if (!error?.includes('access_denied')) setProblem('failed');
    },
    async disconnect(email: string): Promise<void> {
      // Marks the one account that is being left, so a view can tell its row from the others while
      // the request runs.
      setLeavingEmail(email);
      // A failed request answers false instead of throwing, so the mark is cleared afterwards and
      // the account keeps its place in the list.
      if (await disconnecting(bridge[provider.disconnect](email)))
        getSettings()[provider.setAccounts](accountsBut(email));
      setLeavingEmail(null);
    },
  };
}

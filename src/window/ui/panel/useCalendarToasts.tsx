/*
 * Compares the accounts whose sign-in has ended with those already told of, which a preference
 * remembers across starts. New ones get a toast that leads to the integrations, and a toast goes
 * away once its account is no longer among the ended.
 */
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { showView } from '../../panel/panelNavigation.ts';
import { readPreference, writePreference } from '../../preferences.ts';
import { useSettingsStore } from '../../settings/index.ts';
import { ToastActionButton, useToast } from '../kit/toasts/index.ts';

const TOLD = 'endedCalendarsTold';

/** Says once of each account that its sign-in has ended: nobody looks at the calendars' page once they are connected. */
export function useCalendarToasts(): void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  // Each push has lists of its own, also where nothing has changed
  const news = useSettingsStore(({ gcalAccounts, mcalAccounts }) =>
    [...gcalAccounts, ...mcalAccounts].flatMap(({ email, hasEnded }) => (hasEnded ? email : [])).join(' '),
  );
  // The toast's id by email, for those shown since this hook was mounted.
  const shown = useRef(new Map<string, string>());
  useEffect(() => {
    // Splitting an empty text gives one empty entry, which the filter removes.
    const ended = news.split(' ').filter(Boolean);
    const told = readPreference(TOLD)?.split(' ') ?? [];
    // Also written when the list shrinks: an account that works again is forgotten here, so its
    // next ending is told anew.
    if (news !== told.join(' ')) writePreference(TOLD, news);
    for (const [email, id] of shown.current) if (!ended.includes(email)) dismiss(id);
    for (const email of ended.filter((one) => !told.includes(one))) {
      const open = () => {
        dismiss(id);
        showView('integrations');
      };
      const id = toast({
        title: t('integrations.accounts.ended', { email }),
        secondaryDescription: t('integrations.accounts.endedDescription'),
        variant: 'destructive',
        duration: 0,
        action: (
          <ToastActionButton onClick={open}>{t('integrations.accounts.signInAgain')}</ToastActionButton>
        ),
      });
      shown.current.set(email, id);
    }
  }, [news, t, toast, dismiss]);
}

/*
 * Shows one calendar provider as an integration row, with its linked accounts to manage. The state
 * comes from useCalendarAccounts, and the same object is handed down to the panel and the sign-in
 * buttons, so they all show a connection in progress together. Connecting first asks mayConnect,
 * and disconnecting first asks the user. A problem reported by the hook opens an alert that stays
 * until it is forgotten.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type CalendarAccounts,
  type CalendarProvider,
  useCalendarAccounts,
} from '../../../calendar/useCalendarAccounts.ts';
import { CardRow } from '../../kit/cards/index.ts';
import { Button, Toggle } from '../../kit/controls/index.ts';
import { AlertDialog, ConfirmDialog } from '../../kit/dialogs/index.ts';
import { DisconnectIcon, MailIcon, PlusIcon } from '../../kit/icons/index.ts';
import { Spinner } from '../../kit/page/index.ts';
import { TextLink, WarningText } from '../../kit/texts/index.ts';
import { ConnectButton, IntegrationRow } from './IntegrationRow.tsx';

/** Keeps an address left to right inside a sentence of any direction. */
const isolated = (text: string) => `\u2066${text}\u2069`;

interface CalendarAccountsPanelProps {
  calendar: CalendarAccounts;
  /**
   * Only asks for the disconnection: the row passes the function that opens its confirmation.
   */
  onUnlink(email: string): void;
  /**
   * Also serves the accounts that have to sign in again. It takes no email, so the caller is not
   * told which account the press was for.
   */
  onAddAnother(): void;
}

interface SignInAgainProps {
  calendar: CalendarAccounts;
  /**
   * Left out for the button in the row itself, outlined beside an account in the panel.
   */
  variant?: 'outline';
  onConnect(): void;
}

/**
 * Blocked while any connection of this provider is in progress, since isConnecting belongs to the
 * provider and not to one account.
 */
function SignInAgain({ calendar, variant, onConnect }: SignInAgainProps) {
  const { t } = useTranslation();
  return (
    <Button size="sm" variant={variant} disabled={calendar.isConnecting} onClick={onConnect}>
      {calendar.isConnecting && <Spinner />}
      {t('integrations.accounts.signInAgain')}
    </Button>
  );
}

function CalendarAccountsPanel({ calendar, onUnlink, onAddAnother }: CalendarAccountsPanelProps) {
  const { t } = useTranslation();
  return (
    <div className="flex flex-col gap-3">
      <ul>
        {calendar.accounts.map(({ email, hasEnded }) => {
          // Only the account being disconnected is blocked and shows a spinner; the others keep
          // working buttons.
          const isLeaving = email === calendar.leavingEmail;
          return (
            <li key={email} className="flex items-center gap-2">
              <MailIcon size={14} className="flex-none text-muted-foreground" />
              <bdi dir="ltr" className="truncate">
                {email}
              </bdi>
              <span className="me-auto" />
              {hasEnded && <SignInAgain variant="outline" calendar={calendar} onConnect={onAddAnother} />}
              <Button size="sm" variant="ghost" disabled={isLeaving} onClick={() => onUnlink(email)}>
                {isLeaving ? <Spinner /> : <DisconnectIcon size={13} />}
                {t('integrations.disconnect')}
              </Button>
            </li>
          );
        })}
      </ul>
      <CardRow
        className="min-h-0 px-0 py-0"
        title={t('integrations.accounts.primaryOnly')}
        description={t('integrations.accounts.primaryOnlyDescription')}
      >
        <Toggle
          aria-label={t('integrations.accounts.primaryOnly')}
          checked={calendar.primaryOnly}
          onChange={calendar.setPrimaryOnly}
        />
      </CardRow>
      <Button
        size="sm"
        variant="outline"
        className="self-start"
        disabled={calendar.isConnecting}
        onClick={onAddAnother}
      >
        {calendar.isConnecting ? <Spinner /> : <PlusIcon size={13} />}
        {t('integrations.accounts.addAnother')}
      </Button>
    </div>
  );
}

interface AccountCalendarRowProps {
  provider: CalendarProvider;
  icon: ReactNode;
  /**
   * Asked before a connection is started. An answer of false ends the attempt without a message
   * from this row.
   */
  mayConnect(): Promise<boolean>;
}

export function AccountCalendarRow({ provider, icon, mayConnect }: AccountCalendarRowProps) {
  const { t } = useTranslation();
  const calendar = useCalendarAccounts(provider);
  // The account waiting for confirmation, and at the same time the open state of the dialog: null
  // means closed. The title and the confirm handler both have to cope with null, because the
  // dialog stays mounted while it is closed.
  const [askedEmail, askAbout] = useState<string | null>(null);
  // A prefix for translation keys, not a text: a value of "abc" leads to "abc.title",
  // "abc.connect" and so on. A new provider needs each of the keys built from it here.
  const { texts } = provider;
  // Picks between the two alert texts. Any problem other than this one is shown as a failed
  // connection.
  const isNotSetUp = calendar.problem === 'notSetUp';
  // The first ended account only. If the second and third of three have ended, the row warns about
  // the second, while the panel offers a new sign-in beside both.
  const ended = calendar.accounts.find(({ hasEnded }) => hasEnded);
  // The link that reopens the browser calls calendar.connect directly, so mayConnect is not asked
  // again while a connection is in progress.
  const connect = async () => (await mayConnect()) && calendar.connect();
  return (
    <>
      <IntegrationRow
        icon={icon}
        title={t(`${texts}.title`)}
        description={t(`${texts}.description`)}
        meta={
          calendar.isConnecting && (
            <>
              {t('integrations.accounts.continueInBrowser')}
              {t('common.sentenceGap')}
              <TextLink onClick={calendar.connect}>{t('onboarding.cloud.waiting.reopen')}</TextLink>
            </>
          )
        }
        connected={calendar.accounts.length > 0}
        trouble={ended && <SignInAgain calendar={calendar} onConnect={connect} />}
        details={
          ended && (
            <WarningText>{t('integrations.accounts.ended', { email: isolated(ended.email) })}</WarningText>
          )
        }
        action={
          <ConnectButton
            label={t(`${texts}.connect`)}
            isConnecting={calendar.isConnecting}
            onConnect={connect}
          />
        }
        manage={<CalendarAccountsPanel calendar={calendar} onUnlink={askAbout} onAddAnother={connect} />}
      />
      <ConfirmDialog
        variant="destructive"
        open={askedEmail !== null}
        onOpenChange={() => askAbout(null)}
        title={t('integrations.accounts.disconnectConfirm', { email: isolated(askedEmail ?? '') })}
        description={t('integrations.accounts.disconnectDescription')}
        confirmText={t('integrations.disconnect')}
        onConfirm={() => askedEmail && calendar.disconnect(askedEmail)}
      />
      <AlertDialog
        open={calendar.problem !== null}
        onOpenChange={calendar.forgetProblem}
        onOk={calendar.forgetProblem}
        title={t(isNotSetUp ? 'integrations.accounts.notSetUp' : 'integrations.connectFailed')}
        description={t(isNotSetUp ? `${texts}.notSetUpDescription` : `${texts}.connectFailedDescription`)}
      />
    </>
  );
}

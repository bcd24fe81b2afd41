/*
 * Shows who is signed in, or an invitation to sign in, and starts the account actions. The store
 * supplies the facts, while useAccountAction runs each action and reports which one is pending and
 * the code of a failure. Signing in, signing out and opening the device page share that one state,
 * so a single error line under the card serves them all. Canceling or reopening a sign-in goes
 * straight to the store, because the wait itself is what keeps the section busy.
 */
import { useTranslation } from 'react-i18next';
import { PRODUCT_NAME } from '../../../../shared/brand.ts';
import {
  ACCOUNT_PAGE_PATH,
  cancelSignIn,
  openWeb,
  reopenSignIn,
  signIn,
  signOut,
  useAccountState,
} from '../../../account/accountStore.ts';
import { forMachine } from '../../../machine.ts';
import { ProductMark } from '../../kit/brand/ProductMark.tsx';
import { Card, CardRow } from '../../kit/cards/index.ts';
import { ErrorText } from '../../kit/texts/index.ts';
import { SettingsButton, SettingsPageSection } from '../shared/index.ts';
import { useAccountAction } from './useAccountAction.ts';

/**
 * Several codes share one text, as the reader can do the same about them. A code that is not
 * listed gets the generic text where the error is shown.
 */
const ERROR_TEXTS: Readonly<Record<string, string>> = {
  invalid_grant: 'settingsPage.account.errors.signInFailed',
  access_denied: 'settingsPage.account.errors.signInFailed',
  sign_in_timeout: 'settingsPage.account.errors.signInFailed',
  not_configured: 'settingsPage.account.unavailable',
  network: 'settingsPage.account.errors.offline',
  timeout: 'settingsPage.account.errors.offline',
};

function SignedInHero({ name, email }: { name?: string | null; email?: string | null }) {
  const { t, i18n } = useTranslation();
  // Blank names are skipped, not just missing ones: a name of two spaces falls through to the
  // email, and without either the product name is used. Destructuring a string takes its first
  // code point, so a character outside the basic plane is not cut in half. For ' ada ' it yields
  // 'a', which is then shown as 'A' under the rules of the interface language.
  const [initial = ''] = name?.trim() || email?.trim() || PRODUCT_NAME;
  return (
    <div className="kit-card-hero">
      <span
        aria-hidden="true"
        className="grid size-10 flex-none select-none place-content-center rounded-full bg-surface-3 font-display text-xl"
      >
        {initial.toLocaleUpperCase(i18n.language)}
      </span>
      <p className="min-w-0 truncate font-medium text-[15px]">
        <bdi>{email || name || t('settingsPage.account.signedIn')}</bdi>
      </p>
    </div>
  );
}

/** The tab may have been closed, so the wait has a way on and a way out. */
function SignInButtons({ isWaiting, onSignIn }: { isWaiting: boolean; onSignIn(): void }) {
  // Neither button of the waiting state is disabled, since both have to work while the sign-in is
  // still pending.
  const { t } = useTranslation();
  return isWaiting ? (
    <div className="flex flex-wrap gap-2">
      <SettingsButton variant="ghost" onClick={cancelSignIn}>
        {t('common.cancel')}
      </SettingsButton>
      <SettingsButton onClick={reopenSignIn}>{t('onboarding.cloud.waiting.reopen')}</SettingsButton>
    </div>
  ) : (
    <SettingsButton variant="primary" onClick={onSignIn}>
      {t('settingsPage.account.signIn')}
    </SettingsButton>
  );
}

export function AccountSection() {
  const { t } = useTranslation();
  const { available, signedIn, user } = useAccountState();
  // The type parameter names the actions that may be pending. isBusy blocks the buttons of the
  // signed-in card together, while pending singles out the one that shows progress.
  const { pending, isBusy, errorCode, run } = useAccountAction<'signIn' | 'signOut' | 'devices'>();
  // Used only when signed out and not signing in. Where accounts are unavailable, the text says so
  // and the sign-in buttons are left out.
  const invitation = available
    ? 'settingsPage.account.signedOut.description'
    : 'settingsPage.account.unavailable';

  // signedIn is checked before available, so a signed-in user keeps the account card and the way
  // to sign out in either case.
  return (
    <SettingsPageSection id="account">
      {signedIn ? (
        <Card>
          <SignedInHero name={user?.name} email={user?.email} />
          <CardRow
            id="devices"
            title={t('settingsPage.account.devices.label')}
            description={t('settingsPage.account.devices.description')}
          >
            <SettingsButton
              disabled={isBusy}
              onClick={() => run('devices', () => openWeb(ACCOUNT_PAGE_PATH))}
            >
              {t('settingsPage.account.devices.action')}
            </SettingsButton>
          </CardRow>
          <CardRow
            id="sign-out"
            title={t(forMachine('settingsView.account.signOutMac', 'settingsView.account.signOutComputer'))}
          >
            <SettingsButton
              disabled={isBusy}
              busy={pending === 'signOut'}
              onClick={() => run('signOut', signOut)}
            >
              {t('settingsPage.account.signOut.action')}
            </SettingsButton>
          </CardRow>
        </Card>
      ) : (
        <Card>
          <div className="kit-card-hero">
            <ProductMark large />
            <div className="min-w-0 flex-1">
              <p className="truncate font-medium text-[15px]">{t('settingsPage.account.signedOut.label')}</p>
              <p className="kit-note">
                {t(pending === 'signIn' ? 'settingsPage.account.signingIn' : invitation)}
              </p>
            </div>
            {available && <SignInButtons isWaiting={isBusy} onSignIn={() => run('signIn', signIn)} />}
          </div>
        </Card>
      )}
      {errorCode && (
        <ErrorText>{t(ERROR_TEXTS[errorCode] ?? 'settingsPage.account.errors.generic')}</ErrorText>
      )}
    </SettingsPageSection>
  );
}

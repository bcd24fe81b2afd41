/*
 * Offers a sign-in as one line of text with a link, and turns into the account's address once the
 * store reports a signed-in user. The wait and the last failure are local state, so this line
 * works without the onboarding flow.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { cancelSignIn, signIn, useAccountState } from '../../../account/accountStore.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import { TextLink } from '../../kit/texts/index.ts';
import { signInErrorKey } from './signInErrorKey.ts';

const LINE = 'flex flex-wrap items-center justify-center gap-x-1.5 text-muted-foreground text-xs';

/** For someone who has an account from another computer. */
export function CloudSignInLine() {
  const { t } = useTranslation();
  const { available, signedIn, user } = useAccountState();
  const [isSigningIn, setSigningIn] = useState(false);
  // Holds a translation key, not text. It takes the place of the usual prompt until the next
  // attempt ends.
  const [failure, setFailure] = useState<string | null>(null);
  if (!available) return null;

  // A rejected sign-in is turned into a plain failure result, so the line always leaves its
  // signing-in state.
  async function begin(): Promise<void> {
    setSigningIn(true);
    setFailure(signInErrorKey(await signIn().catch(() => ({ success: false }))));
    setSigningIn(false);
  }

  if (signedIn && user?.email) {
    return (
      <p className={LINE}>
        <PersonAvatar email={user.email} displayName={null} size={20} />
        {t('onboarding.cloud.signedInAs', { email: user.email })}
      </p>
    );
  }
  return (
    <p className={LINE} aria-live="polite">
      {t(isSigningIn ? 'onboarding.cloud.signingIn' : (failure ?? 'onboarding.cloud.alreadyUse'))}
      <TextLink onClick={isSigningIn ? cancelSignIn : begin}>
        {t(isSigningIn ? 'common.cancel' : 'onboarding.cloud.offer.signIn')}
      </TextLink>
    </p>
  );
}

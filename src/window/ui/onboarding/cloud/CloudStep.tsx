/*
 * Shows one of three pages for the cloud account: the wait for the browser, the offer to sign in,
 * or the summary with its choices. The account store says who is signed in, while the parent holds
 * the waiting flag. Choices edited in the summary go into the flow's session and are applied only
 * when the user continues.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { parseUrl } from '../../../../shared/config/urlUtils.ts';
import { signIn, useAccountState } from '../../../account/accountStore.ts';
import { applyCloudChoices } from '../../../onboarding/applyChoices.ts';
import type { OnboardingProgress } from '../../../onboarding/useOnboardingSession.ts';
import { ContinueButton, FooterSlotPortal, SkipButton } from '../frame/OnboardingShell.tsx';
import { StepPage } from '../frame/StepPage.tsx';
import { CloudOfferCard, CloudSignedInSummary, SignInWaitingView } from './cloudViews.tsx';
import { signInErrorKey } from './signInErrorKey.ts';

interface CloudStepProps {
  flow: Pick<OnboardingProgress, 'session' | 'change' | 'goOn'>;
  /** For the sign-in in the browser. No way leads off the step meanwhile. */
  waiting: boolean;
  onWaitingChange(waiting: boolean): void;
}

export function CloudStep({ flow, waiting, onWaitingChange }: CloudStepProps) {
  const { t } = useTranslation();
  const account = useAccountState();
  const [failure, setFailure] = useState<string | null>(null);
  const { cloudChoices } = flow.session;

  // The flag is lowered only after signIn settles, and a rejection counts as a failure without a
  // code, which gives the general message. A cancelled attempt yields null and so also clears an
  // earlier failure.
  async function beginSignIn(): Promise<void> {
    onWaitingChange(true);
    setFailure(signInErrorKey(await signIn().catch(() => ({ success: false }))));
    onWaitingChange(false);
  }

  // Choices are applied before the flow moves on. The skip button calls goOn alone and applies
  // nothing.
  function proceed(): void {
    applyCloudChoices(cloudChoices);
    flow.goOn();
  }

  // Checked before signedIn, so the waiting page stays until signIn has settled, even if the store
  // already reports an account.
  if (waiting) {
    const host = parseUrl(account.authBaseUrl ?? '')?.host ?? '';
    return (
      <StepPage
        className="max-w-150 pt-10"
        title={t('onboarding.cloud.waiting.title')}
        description={t('onboarding.cloud.waiting.body', { host })}
      >
        <SignInWaitingView host={host} />
      </StepPage>
    );
  }
  // The failure outlives the waiting page because this component stays mounted while its pages
  // change.
  if (!account.signedIn) {
    return (
      <StepPage
        className="max-w-170 pt-10"
        title={t('onboarding.cloud.title')}
        description={t('onboarding.cloud.description')}
      >
        <CloudOfferCard error={failure && t(failure)} onSignIn={beginSignIn} />
        <FooterSlotPortal>
          <SkipButton onClick={() => flow.goOn()}>{t('onboarding.cloud.notNow')}</SkipButton>
        </FooterSlotPortal>
      </StepPage>
    );
  }
  return (
    <StepPage
      className="max-w-150 pt-10"
      title={t('onboarding.cloud.signedIn.title')}
      description={
        account.org
          ? t('onboarding.cloud.signedIn.teamBody', { org: account.org.name })
          : t('onboarding.cloud.signedIn.body')
      }
    >
      <CloudSignedInSummary
        account={account}
        choices={cloudChoices}
        onChoicesChange={(changed) => flow.change({ cloudChoices: changed })}
      />
      <FooterSlotPortal>
        <ContinueButton onClick={proceed} />
      </FooterSlotPortal>
    </StepPage>
  );
}

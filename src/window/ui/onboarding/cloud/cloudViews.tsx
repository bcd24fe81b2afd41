/*
 * Draws the pages of the cloud step: the offer, the wait for the browser and the signed-in
 * summary. The views keep no state of their own; account, choices and error come in as props, and
 * changes go out through callbacks. Only the waiting view calls the account store directly, to
 * reopen or cancel the sign-in. Feature names serve both as icon keys and as parts of translation
 * keys, which ties the offer and the summary together.
 */
import { useTranslation } from 'react-i18next';
import type { AccountState } from '../../../../shared/bridge/accountRecords.ts';
import { cancelSignIn, reopenSignIn } from '../../../account/accountStore.ts';
import { forMachine } from '../../../machine.ts';
import type { CloudChoices } from '../../../onboarding/session.ts';
import { AppWordmark } from '../../kit/brand/AppWordmark.tsx';
import { ProductMark } from '../../kit/brand/ProductMark.tsx';
import { Button, Toggle } from '../../kit/controls/index.ts';
import {
  ChatIcon,
  ConsentIcon,
  FileTextIcon,
  FindIcon,
  LockIcon,
  RefreshArrowsIcon,
} from '../../kit/icons/index.ts';
import { PersonAvatar } from '../../kit/PersonAvatar.tsx';
import { Spinner } from '../../kit/page/index.ts';
import { ErrorNotice, OnboardingCard, OnboardingRow } from '../frame/pieces.tsx';

/**
 * The order here is the order of the rows in the offer. Each key is also built into the text keys,
 * so 'chat' reads onboarding.cloud.features.chat.title, and renaming a key means renaming its
 * translations.
 */
const FEATURES = { summaries: FileTextIcon, chat: ChatIcon, sync: RefreshArrowsIcon, search: FindIcon };
/**
 * Numbered from 1 so that the numbers can serve as React keys; the lookup of a digit subtracts 1.
 */
const CODE_BOXES = [1, 2, 3, 4, 5, 6];
/**
 * Fills the first boxes of the picture, as if someone were typing: box 1 shows '4', box 2 shows
 * '8', and boxes 3 to 6 find no character and stay empty.
 */
const TYPED_DIGITS = '48';

/**
 * The error arrives as translated text, not as a key; null leaves the notice out.
 */
export function CloudOfferCard({ error, onSignIn }: { error: string | null; onSignIn(): void }) {
  const { t } = useTranslation();
  return (
    <div className="grid grid-cols-[1.6fr_1fr] gap-3.5">
      <OnboardingCard>
        {Object.entries(FEATURES).map(([feature, icon]) => (
          <OnboardingRow
            key={feature}
            icon={icon}
            title={t(`onboarding.cloud.features.${feature}.title`)}
            body={t(`onboarding.cloud.features.${feature}.body`)}
          />
        ))}
      </OnboardingCard>
      <OnboardingCard className="flex flex-col items-center justify-center gap-5 p-5">
        <ProductMark large />
        {error && <ErrorNotice>{error}</ErrorNotice>}
        <Button variant="outline" className="h-10 w-full" onClick={onSignIn}>
          {t('onboarding.cloud.offer.signIn')}
        </Button>
      </OnboardingCard>
    </div>
  );
}

/** What to look for in the browser. */
function SignInPagePicture({ host }: { host: string }) {
  // The picture is hidden from screen readers, since its boxes and address bar are not real
  // controls. Both the bar and the code keep dir="ltr", so they are not mirrored in right-to-left
  // languages.
  const { t } = useTranslation();
  return (
    <OnboardingCard aria-hidden="true" className="w-100 overflow-hidden shadow-(--kit-shadow-menu)">
      <div
        dir="ltr"
        className="flex items-center gap-1.5 border-border-subtle border-b bg-surface-2 px-3 py-2"
      >
        <span className="size-2 rounded-full bg-border-hover" />
        <span className="size-2 rounded-full bg-border-hover" />
        <span className="size-2 rounded-full bg-border-hover" />
        <span className="ms-3 me-12 flex h-6 flex-1 items-center justify-center gap-1.5 rounded-md bg-surface-1 text-[11px] text-muted-foreground">
          <LockIcon size={11} />
          {host}
        </span>
      </div>
      <div className="flex flex-col items-center gap-3 pt-6 pb-8">
        <AppWordmark className="text-xl" />
        <span className="font-medium text-sm">{t('onboarding.cloud.waiting.pageTitle')}</span>
        <span dir="ltr" className="flex gap-1.5">
          {CODE_BOXES.map((box) => (
            <span
              key={box}
              className="grid h-10 w-8 place-content-center rounded-lg border border-border text-base"
            >
              {TYPED_DIGITS[box - 1]}
            </span>
          ))}
        </span>
      </div>
    </OnboardingCard>
  );
}

/**
 * Neither button changes the page itself. Cancelling goes to the account store, and this view
 * disappears when the pending signIn call in CloudStep settles and lowers the waiting flag.
 */
export function SignInWaitingView({ host }: { host: string }) {
  const { t } = useTranslation();
  return (
    <div className="flex flex-col items-center gap-5">
      <SignInPagePicture host={host} />
      <p role="status" className="flex items-center gap-2 text-muted-foreground">
        <Spinner size={14} />
        {t('onboarding.cloud.waiting.status')}
      </p>
      <div className="flex gap-2">
        <Button variant="outline" onClick={reopenSignIn}>
          {t('onboarding.cloud.waiting.reopen')}
        </Button>
        <Button variant="ghost" onClick={cancelSignIn}>
          {t('common.cancel')}
        </Button>
      </div>
    </div>
  );
}

interface CloudSignedInSummaryProps {
  account: AccountState;
  choices: CloudChoices;
  /**
   * Receives the complete choices, not just the one that changed. With summaries on and chat off,
   * switching chat on passes both as true.
   */
  onChoicesChange(choices: CloudChoices): void;
}

/**
 * The last row depends on the organisation. If its consent policy is anything but 'off', that
 * policy is shown; with the policy off, or without an organisation, the row about sync takes its
 * place. That row carries a note instead of a toggle, as sync is not among the choices offered
 * here.
 */
export function CloudSignedInSummary({
  account: { user, org },
  choices,
  onChoicesChange,
}: CloudSignedInSummaryProps) {
  const { t } = useTranslation();
  // The address is wrapped in bdi below, so its direction cannot disturb the text around it in a
  // right-to-left language.
  const email = user?.email ?? '';
  // Picks a translation key, not text, and is used only where no organisation is named.
  const here = forMachine('onboarding.cloud.signedIn.thisMac', 'onboarding.cloud.signedIn.thisComputer');
  return (
    <OnboardingCard>
      <OnboardingRow
        leading={<PersonAvatar email={email} displayName={null} size={36} />}
        title={<bdi>{email}</bdi>}
        body={org ? t('onboarding.cloud.signedIn.memberOf', { org: org.name }) : t(here)}
      />
      {(['summaries', 'chat'] as const).map((use) => (
        <OnboardingRow
          key={use}
          icon={FEATURES[use]}
          title={t(`onboarding.cloud.signedIn.${use}`)}
          body={t(`onboarding.cloud.signedIn.${use}Body`)}
        >
          <Toggle
            aria-label={t(`onboarding.cloud.signedIn.${use}`)}
            checked={choices[use]}
            onChange={(isWanted) => onChoicesChange({ ...choices, [use]: isWanted })}
          />
        </OnboardingRow>
      ))}
      {org && org.policy.consent !== 'off' ? (
        <OnboardingRow
          icon={ConsentIcon}
          title={t('onboarding.cloud.signedIn.policyTitle', { org: org.name })}
          body={t(`onboarding.cloud.signedIn.policy.${org.policy.consent}`)}
        />
      ) : (
        <OnboardingRow
          icon={FEATURES.sync}
          title={t('onboarding.cloud.signedIn.syncTitle')}
          body={t('onboarding.cloud.signedIn.syncBody')}
        >
          <span className="text-muted-foreground text-xs">{t('onboarding.cloud.signedIn.later')}</span>
        </OnboardingRow>
      )}
    </OnboardingCard>
  );
}

/*
 * Offers the ways to set the app up and reports the one chosen through `onSelect`; nothing is
 * stored here. If the account state says the cloud is available, a cloud card stands beside the
 * local one and takes the recommendation, otherwise the local card stands alone and is recommended
 * itself. Using one's own key or server is offered in a quieter card below. The local card also
 * names the size of the speech model, worked out from the installation check, the featured models
 * and the catalog.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useAccountState } from '../../../account/accountStore.ts';
import { bridge } from '../../../bridge/index.ts';
import { featuredModels } from '../../../onboarding/useLocalModelChoice.ts';
import type { Setup } from '../../../onboarding/useOnboardingFlow.ts';
import { buildLocalSpeechCatalog } from '../../../settings/models/modelCatalogs.ts';
import { useServiceAnswer } from '../../../useServiceAnswer.ts';
import { ProductMark } from '../../kit/brand/ProductMark.tsx';
import { classNames } from '../../kit/classNames.ts';
import { Button } from '../../kit/controls/index.ts';
import { ArrowRightIcon, CheckIcon, KeyIcon, LaptopIcon, ServerIcon } from '../../kit/icons/index.ts';
import { Badge } from '../../kit/texts/index.ts';
import { IconBadge, OnboardingCard, OnboardingRow } from '../frame/pieces.tsx';
import { StepPage } from '../frame/StepPage.tsx';

interface SetupChoiceCardProps {
  mark: ReactNode;
  title: string;
  description: string;
  /**
   * Each text also serves as the React key of its list item, so the facts of one card must differ
   * from each other.
   */
  facts: readonly string[];
  action: string;
  /**
   * Changes the looks only: border, shadow, badge, filled button and arrow. The click works the
   * same either way.
   */
  recommended: boolean;
  onClick(): void;
}

/**
 * The list of facts takes the spare height, so in a row of cards with unequal texts the buttons
 * still line up at the bottom.
 */
function SetupChoiceCard({
  mark,
  title,
  description,
  facts,
  action,
  recommended,
  onClick,
}: SetupChoiceCardProps) {
  const { t } = useTranslation();
  return (
    <OnboardingCard
      className={classNames(
        'flex flex-col p-5.5',
        recommended && 'border-border-hover shadow-(--kit-shadow-menu)',
      )}
    >
      <div className="flex items-start justify-between">
        {mark}
        {recommended && <Badge>{t('common.recommended')}</Badge>}
      </div>
      <h2 className="mt-3.5 font-display text-2xl tracking-tight">{title}</h2>
      <p className="mt-1 text-pretty text-muted-foreground text-sm">{description}</p>
      <ul className="mt-3.5 mb-5 flex flex-1 flex-col gap-1.5">
        {facts.map((fact) => (
          <li key={fact} className="flex items-center gap-2">
            <CheckIcon size={14} className="flex-none text-success" />
            {fact}
          </li>
        ))}
      </ul>
      <Button className="h-10" variant={recommended ? 'default' : 'outline'} onClick={onClick}>
        {action}
        {recommended && <ArrowRightIcon size={15} className="rtl:-scale-x-100" />}
      </Button>
    </OnboardingCard>
  );
}

/** Of the speech model that the next step recommends on this computer. */
function useSpeechModelSize(): string | undefined {
  const { answer } = useServiceAnswer(bridge.checkParakeetInstallation);
  // Only an explicit `false` sets the flag. While `answer` is undefined both comparisons fail and
  // the flag is false, so the first model picked may change once the answer arrives. An answer
  // with `supported: true, installed: false` sets it, and one with both true does not.
  const [recommended] = featuredModels(
    'dictation',
    answer?.supported === false || answer?.installed === false,
  );
  // Gives undefined if the catalog has no entry with this id or the entry has no size; the step
  // then leaves the size out.
  return buildLocalSpeechCatalog().find(({ id }) => id === recommended)?.size;
}

/**
 * The four buttons report 'cloud', 'local', 'provider' and 'server', and the parent decides what
 * follows.
 */
export function SetupChoiceStep({ onSelect }: { onSelect(setup: Setup): void }) {
  const { t } = useTranslation();
  // Decides several things together: the page width, the two-column grid, whether the cloud card
  // exists and which card is recommended. They have to change as one, or there could be two
  // recommended cards or none.
  const hasCloud = useAccountState().available;
  const size = useSpeechModelSize();
  // The size fact is spread in from an array of one or zero items, so an unknown size leaves no
  // empty bullet in the list.
  return (
    <StepPage
      className={hasCloud ? 'max-w-190' : 'max-w-150'}
      title={t('onboarding.rehaul.setupChoice.title')}
      description={t('onboarding.rehaul.setupChoice.description')}
    >
      <div className={classNames('grid gap-3.5', hasCloud && 'grid-cols-[1.25fr_1fr]')}>
        {hasCloud && (
          <SetupChoiceCard
            mark={<ProductMark large />}
            title={t('onboarding.rehaul.setupChoice.cloud.title')}
            description={t('onboarding.rehaul.setupChoice.cloud.description')}
            facts={[t('onboarding.rehaul.setupChoice.cloud.facts.speech')]}
            action={t('onboarding.rehaul.setupChoice.cloud.action')}
            recommended
            onClick={() => onSelect('cloud')}
          />
        )}
        <SetupChoiceCard
          mark={<IconBadge icon={LaptopIcon} large />}
          title={t('onboarding.rehaul.setupChoice.local.title')}
          description={t('onboarding.rehaul.setupChoice.local.description')}
          facts={[
            ...(size ? [t('onboarding.rehaul.setupChoice.local.facts.size', { size })] : []),
            t('onboarding.rehaul.setupChoice.local.facts.assistant'),
          ]}
          action={t('onboarding.rehaul.setupChoice.local.download')}
          recommended={!hasCloud}
          onClick={() => onSelect('local')}
        />
      </div>
      <OnboardingCard>
        <OnboardingRow
          icon={KeyIcon}
          title={t('onboarding.rehaul.setupChoice.byok.title')}
          body={t('onboarding.rehaul.setupChoice.byok.description')}
        >
          <Button size="sm" variant="outline" onClick={() => onSelect('provider')}>
            {t('onboarding.rehaul.setupChoice.byok.action')}
          </Button>
        </OnboardingRow>
        <OnboardingRow icon={ServerIcon} title={t('onboarding.rehaul.setupChoice.selfHosted.prompt')}>
          <Button size="sm" variant="outline" onClick={() => onSelect('server')}>
            {t('onboarding.rehaul.setupChoice.selfHosted.action')}
          </Button>
        </OnboardingRow>
      </OnboardingCard>
    </StepPage>
  );
}

import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocalModelStepVisible } from '../../../onboarding/localModelDownloads.ts';
import { isCloudFirst, type SetupJob } from '../../../onboarding/steps.ts';
import { useLocalModelChoice } from '../../../onboarding/useLocalModelChoice.ts';
import type { OnboardingProgress } from '../../../onboarding/useOnboardingSession.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import type { ShowAlertDialog } from '../../kit/dialogs/index.ts';
import { TextLink } from '../../kit/texts/index.ts';
import { LanguageSelector } from '../../settings/widgets/LanguageSelector.tsx';
import { DETECT_LANGUAGE } from '../../settings/widgets/languageOptions.ts';
import { SpokenLanguages } from '../../settings/widgets/SpokenLanguages.tsx';
import { ContinueButton, FooterSlotPortal, SkipButton } from '../frame/OnboardingShell.tsx';
import { OnboardingCard } from '../frame/pieces.tsx';
import { JobProgress, StepPage } from '../frame/StepPage.tsx';
import { AllModelsDialog } from './AllModelsDialog.tsx';
import { LocalModelRow } from './LocalModelRow.tsx';

function SpokenLanguage() {
  const { t } = useTranslation();
  const { preferredLanguage, setPreferredLanguage } = useSettingsStore();
  const label = t('onboarding.rehaul.local.dictateIn');
  return (
    <div className="flex flex-col gap-2.5 px-4.5 py-2.5">
      <div className="flex items-center justify-between gap-4">
        <span className="font-medium text-sm">{label}</span>
        <div className="w-56">
          <LanguageSelector
            variant="field"
            ariaLabel={label}
            value={preferredLanguage}
            onChange={setPreferredLanguage}
          />
        </div>
      </div>
      {preferredLanguage === DETECT_LANGUAGE && (
        <div className="flex items-center justify-between gap-4">
          <span className="text-sm">{t('settingsView.dictation.spokenLanguages')}</span>
          <SpokenLanguages />
        </div>
      )}
    </div>
  );
}

interface LocalModelStepProps {
  job: SetupJob;
  flow: OnboardingProgress;
  showAlertDialog: ShowAlertDialog;
}

export function LocalModelStep({ job, flow, showAlertDialog }: LocalModelStepProps) {
  const { t } = useTranslation();
  const picker = useLocalModelChoice(job, flow, showAlertDialog);
  const [showsAll, setShowsAll] = useState(false);
  const dictationOnly = isCloudFirst(flow.steps);
  const version = picker.minimumMacOSVersion;

  useEffect(() => {
    useLocalModelStepVisible.setState(true, true);
    return () => useLocalModelStepVisible.setState(false, true);
  }, []);

  return (
    <StepPage
      title={t('onboarding.rehaul.local.title')}
      description={t(
        dictationOnly
          ? 'onboarding.rehaul.setupChoice.cloud.localSetup'
          : 'onboarding.rehaul.local.description',
      )}
    >
      {!dictationOnly && <JobProgress current={job} />}
      {picker.loaded && (
        <OnboardingCard className="divide-y divide-border-subtle">
          {job === 'dictation' ? (
            <SpokenLanguage />
          ) : (
            <p className="px-4.5 py-3 text-muted-foreground">{t('onboarding.rehaul.local.assistantIntro')}</p>
          )}
          {picker.parakeetUnsupported && (
            <p className="px-4.5 py-2.5 text-muted-foreground text-xs">
              {version
                ? t('onboarding.rehaul.local.parakeetNeedsMacOS', { version })
                : t('onboarding.rehaul.local.parakeetUnavailable')}
            </p>
          )}
          <ul>
            {picker.shortlist.map((option) => (
              <LocalModelRow key={option.id} option={option} picker={picker} featured />
            ))}
          </ul>
          <div className="py-3 text-center">
            <TextLink onClick={() => setShowsAll(true)}>
              {t(
                job === 'assistant' ? 'onboarding.rehaul.local.browseAll' : 'onboarding.rehaul.local.showAll',
                {
                  count: picker.options.length,
                },
              )}
            </TextLink>
          </div>
        </OnboardingCard>
      )}
      <AllModelsDialog job={job} picker={picker} open={showsAll} onOpenChange={setShowsAll} />
      <FooterSlotPortal>
        {picker.canSkip && <SkipButton onClick={picker.skip}>{t('onboarding.rehaul.local.skip')}</SkipButton>}
        <ContinueButton disabled={!picker.canContinue} onClick={picker.proceed} />
      </FooterSlotPortal>
    </StepPage>
  );
}

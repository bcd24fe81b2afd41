import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProviderConnectionSettings } from '../../../../shared/bridge/cloudSpeech.ts';
import { STREAMING_ONLY_PROVIDERS } from '../../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { hostOf } from '../../../../shared/config/urlUtils.ts';
import {
  applyAssistantChoiceToAllScopes,
  applySpeechChoiceToAllScopes,
  leaveRemoteAssistants,
} from '../../../onboarding/applyChoices.ts';
import {
  applyProviderStep,
  connectionOf,
  findProvider,
  initialProviderForm,
  isComplete,
  type ProviderForm,
} from '../../../onboarding/providerForm.ts';
import type { SetupJob } from '../../../onboarding/steps.ts';
import { type ConnectionTest, useConnectionTest } from '../../../onboarding/useConnectionTest.ts';
import type { OnboardingProgress } from '../../../onboarding/useOnboardingSession.ts';
import { flushPendingSecretWrites, useSettingsStore } from '../../../settings/index.ts';
import { useKeysAreKept } from '../../../settings/useKeysAreKept.ts';
import { Button } from '../../kit/controls/index.ts';
import { isEnter } from '../../kit/keys/composedKeys.ts';
import { isEditableTarget } from '../../kit/keys/isEditableTarget.ts';
import { Spinner } from '../../kit/page/index.ts';
import { SuccessNote, WarningText } from '../../kit/texts/index.ts';
import { ContinueButton, FooterSlotPortal, SkipButton } from '../frame/OnboardingShell.tsx';
import { ErrorMark, OnboardingCard } from '../frame/pieces.tsx';
import { JobProgress, StepPage } from '../frame/StepPage.tsx';
import { ProviderFields, ServerFields } from './connectionFields.tsx';

const TEXTS = {
  provider: {
    title: 'onboarding.rehaul.provider.title',
    description: 'onboarding.rehaul.provider.description',
    connected: 'onboarding.rehaul.provider.connectedKey',
  },
  server: {
    title: 'onboarding.rehaul.provider.selfHostedTitle',
    description: 'onboarding.rehaul.provider.selfHostedDescription',
    connected: 'onboarding.rehaul.provider.connectedServer',
  },
};

function TestStatus({ test, connected }: { test: ConnectionTest; connected: string }) {
  const { t } = useTranslation();
  return (
    <div aria-live="polite" className="flex min-w-0 flex-1 items-center gap-2 text-muted-foreground text-xs">
      {test.status === 'success' && <SuccessNote>{connected}</SuccessNote>}
      {test.status === 'testing' && (
        <>
          <Spinner size={14} />
          {t('onboarding.rehaul.provider.testing')}
        </>
      )}
      {test.status === 'error' && (
        <p role="alert" className="flex items-center gap-2 text-destructive">
          <ErrorMark />
          {test.message}
        </p>
      )}
    </div>
  );
}

/** The form, whose entries the session keeps as they are typed. Keys are not among them. */
function useProviderForm(job: SetupJob, { session, change, remember }: OnboardingProgress) {
  const settings = useSettingsStore();
  const { byok: drafts } = session.resume;
  const [form, setForm] = useState(() =>
    initialProviderForm(job, settings, session.selfHostedRequested, drafts[`byok-${job}`]),
  );
  const keepMode = useEffectEvent((selfHostedRequested: boolean) => change({ selfHostedRequested }));
  useEffect(() => keepMode(form.selfHosted), [form.selfHosted]);

  function onChange(changed: Partial<ProviderForm>): void {
    const next = { ...form, ...changed };
    const { selectedProvider, selectedModel, baseUrl, customModel } = next;
    setForm(next);
    remember({
      byok: { ...drafts, [`byok-${job}`]: { selectedProvider, selectedModel, baseUrl, customModel } },
    });
  }
  return { form, connection: connectionOf(form, settings), onChange };
}

/** One job's provider or server. Only what has just passed the test can be stored. */
export function ProviderStep({ job, flow }: { job: SetupJob; flow: OnboardingProgress }) {
  const { t } = useTranslation();
  const fields = useProviderForm(job, flow);
  const { test, run } = useConnectionTest(fields.connection);
  const [isSaving, setSaving] = useState(false);
  const { selfHosted, selectedProvider, baseUrl } = fields.form;
  // The test's result is gone with the first letter that is changed
  const [answeredHost, setAnsweredHost] = useState<string>();
  const texts = selfHosted ? TEXTS.server : TEXTS.provider;
  const provider = selfHosted ? undefined : findProvider(job, selectedProvider)?.name;
  const { apiKey, clientSecret } = fields.connection;
  const hasKey = Boolean(apiKey || clientSecret);
  const willLoseKey = !useKeysAreKept(hasKey) && hasKey;
  const isReady = isComplete(fields.connection);
  const canTest = isReady && test.status !== 'testing';

  async function proceed(proven: ProviderConnectionSettings): Promise<void> {
    setSaving(true);
    // The key belongs to the address that has answered, which may be longer than the typed one
    if (proven.baseUrl) fields.onChange({ baseUrl: proven.baseUrl });
    applyProviderStep(proven);
    if (job === 'assistant') await applyAssistantChoiceToAllScopes('byok');
    else applySpeechChoiceToAllScopes('byok');
    await flushPendingSecretWrites();
    flow.goOn();
  }

  /** A server that has answered was no slip: the key that was typed for it isn't the next one's. */
  function changeServer(change: Partial<ProviderForm>): void {
    const host = test.status === 'success' ? hostOf(baseUrl) : answeredHost;
    const isOther = host !== undefined && hostOf(change.baseUrl ?? baseUrl) !== host;
    setAnsweredHost(isOther ? undefined : host);
    fields.onChange(isOther ? { ...change, typed: {} } : change);
  }

  function skip(): void {
    leaveRemoteAssistants();
    flow.goOn();
  }

  return (
    <StepPage title={t(texts.title)} description={t(texts.description)}>
      <JobProgress current={job} />
      <OnboardingCard>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the key is for the fields in it */}
        <div
          className="flex flex-col gap-4 p-5"
          onKeyDown={(event) => isEnter(event) && isEditableTarget(event.target) && canTest && run()}
        >
          {selfHosted ? <ServerFields {...fields} onChange={changeServer} /> : <ProviderFields {...fields} />}
        </div>
        <div className="flex items-center gap-4 border-border-subtle border-t px-5 py-3.5">
          <TestStatus test={test} connected={t(texts.connected)} />
          <Button
            size="sm"
            variant={isReady && test.status !== 'success' ? 'default' : 'outline'}
            disabled={!canTest}
            onClick={run}
          >
            {t(
              test.status === 'success'
                ? 'onboarding.rehaul.provider.testAgain'
                : 'onboarding.rehaul.provider.testConnection',
            )}
          </Button>
        </div>
      </OnboardingCard>
      {willLoseKey && <WarningText className="justify-center">{t('apiKeyInput.notKept')}</WarningText>}
      {provider && (
        <p className="text-center text-muted-foreground text-xs">
          {job === 'dictation' &&
            STREAMING_ONLY_PROVIDERS.has(selectedProvider) &&
            t('onboarding.rehaul.provider.liveOnly', { provider }) + t('common.sentenceGap')}
          {t('onboarding.rehaul.provider.pricingNote', { provider })}
        </p>
      )}
      <FooterSlotPortal>
        {/* Many providers of speech have no language models, and one account may be all that the user has */}
        {job === 'assistant' && <SkipButton onClick={skip}>{t('onboarding.rehaul.local.skip')}</SkipButton>}
        <ContinueButton
          disabled={test.status !== 'success'}
          loading={isSaving}
          onClick={() => test.status === 'success' && proceed(test.proven)}
        />
      </FooterSlotPortal>
    </StepPage>
  );
}

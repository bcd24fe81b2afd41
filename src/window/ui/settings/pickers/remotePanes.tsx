/*
 * Renders the picker panes for speech and language models that run at a cloud provider, on a
 * server of the user's own or in the maker's cloud. A pane ends in a PickerFooter, whose primary
 * action is "Done" where the choice already holds and otherwise moves the job there. The speech
 * panes work on the settings store and send a server's address through useServerTest before the
 * job moves. The panes for an inference scope edit a draft that comes in as a prop, and
 * applyRemoteChoice writes it to the settings in one call.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InferenceMode, InferenceScope } from '../../../../shared/config/inferenceScopes.ts';
import { getTranscriptionProvider } from '../../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { takesAnyModel } from '../../../../shared/reasoning/chatRouting.ts';
import { orvaneCloudReadiness } from '../../../../shared/reasoning/orvaneCloud.ts';
import { signIn, useAccountState } from '../../../account/accountStore.ts';
import {
  getSettings,
  providerHasKey,
  type SpeechModelJob,
  selectResolvedLLMConfig,
  setResolvedLLMConfig,
  setStringSetting,
  speechChoicesOf,
  useSettingsStore,
} from '../../../settings/index.ts';
import { chooseOrvaneCloudForScope, releaseLocalLanguageModel } from '../../../settings/jobs/pickerModes.ts';
import { SPEECH_JOB_FIELDS, setJobSpeechMode } from '../../../settings/jobs/speechRoutes.ts';
import { SPEECH_JOBS } from '../../../settings/offeredModels.ts';
import {
  getCloudModel,
  getProviderDisplayName,
  isProviderValidForMode,
} from '../../../speech/modelRegistry.ts';
import { Card, CardBlock, CardRow } from '../../kit/cards/index.ts';
import { ErrorText } from '../../kit/texts/index.ts';
import { SettingsButton, SettingsToggleRow, SettingsWarningStrip } from '../shared/index.ts';
import { CustomEndpointSettings } from './CustomEndpointSettings.tsx';
import { doneAction, keyFirstAction, PickerFooter, pickModelAction } from './PickerFooter.tsx';
import {
  firstTabOf,
  ReasoningModelSelector,
  type ScopeDraft,
  type ScopeDraftProps,
} from './ReasoningModelSelector.tsx';
import { type LookedAt, SelfHostedServerFields, SpeechModelPicker } from './SpeechModelPicker.tsx';
import { useServerTest } from './useServerTest.ts';

interface PaneProps {
  /** The job already runs in the mode of this pane. */
  isCurrent: boolean;
  onClose(): void;
}

/** The fields above it may fill the sheet. */
const ServerError = ({ message }: { message: string }) => (
  <div ref={(line) => line?.scrollIntoView({ block: 'nearest' })}>
    <ErrorText>{message}</ErrorText>
  </div>
);

/**
 * What the user looks at is held in lookedAt, and use() carries it into the settings. The footer
 * has three ways on: a custom server is tested first, a provider with a key is taken directly, and
 * one without a key leads to the key.
 */
export function CloudSpeechPane({ job, isCurrent, onClose }: PaneProps & { job: SpeechModelJob }) {
  const { t } = useTranslation();
  const [lookedAt, look] = useState<LookedAt | null>(null);
  const state = useSettingsStore();
  const {
    cloudTranscriptionProvider: stored,
    cloudTranscriptionModel: model,
    cloudTranscriptionBaseUrl: baseUrl,
  } = speechChoicesOf(state, job);
  // Before anything was looked at, the pane stands on the stored provider with an empty pick.
  // Pressing the button then skips both conditional steps of use() and changes just the mode.
  const provider = lookedAt?.provider ?? stored;
  const picked = lookedAt?.model ?? '';
  const isServer = provider === 'custom';
  // The second fallback is || and not ??, so an empty display name also gives way to the general
  // label.
  const name =
    getTranscriptionProvider(provider)?.name ??
    (getProviderDisplayName(provider) || t('settingsView.picker.modes.providers'));
  const label = t('settingsView.picker.use', { model: name });
  const { context, cloudBaseUrl: addressField } = SPEECH_JOB_FIELDS[job];
  // The mode is set last, when the provider and the model that the job will run with have been
  // set.
  function use(): void {
    if (provider !== stored) state.switchCloudTranscriptionProvider(context, provider);
    if (picked) setStringSetting(SPEECH_JOBS[context].model, picked);
    setJobSpeechMode(job, 'providers');
  }
  // The stored model belongs to the stored provider. Once another provider is looked at, the test
  // gets the model picked there, or an empty one if none was picked.
  const server = useServerTest(
    { baseUrl, model: provider === stored ? model : picked, apiKey: state.customTranscriptionApiKey },
    label,
    (address) => {
      // The server's action has staysOpen set, so closing the sheet falls to this callback, after
      // the address is stored.
      use();
      setStringSetting(addressField, address);
      onClose();
    },
  );
  // With no provider chosen, apply is false, which is how the actions here say that they can't run
  // yet.
  const change = providerHasKey(state, provider)
    ? { label, apply: provider !== '' && use }
    : keyFirstAction(t);
  // For a custom server the provider stays the same while its address changes, so an edited
  // address has to count as a change of its own. Otherwise "Done" would close the sheet without
  // testing it.
  const isDone = isCurrent && provider === stored && !(isServer && server.isEdited);
  return (
    <>
      <SpeechModelPicker job={job} lookedAt={lookedAt} onLook={look} />
      {isServer && server.error && <ServerError message={server.error} />}
      <PickerFooter primary={isDone ? doneAction(t) : isServer ? server.action : change} onClose={onClose} />
    </>
  );
}

/**
 * The fields get no props: the address and the model that are tested come from the settings store.
 * The job itself changes its mode in the callback, so a typed address alone doesn't move it.
 */
export function SpeechServerPane({ job, isCurrent, onClose }: PaneProps & { job: SpeechModelJob }) {
  const { t } = useTranslation();
  const { remoteTranscriptionUrl: baseUrl, remoteTranscriptionModel: model } = useSettingsStore();
  const server = useServerTest({ baseUrl, model }, t('settingsView.picker.useServer'), (address) => {
    getSettings().setRemoteTranscriptionUrl(address);
    setJobSpeechMode(job, 'self-hosted');
    onClose();
  });
  return (
    <>
      <SelfHostedServerFields />
      {server.error && <ServerError message={server.error} />}
      <PickerFooter
        primary={isCurrent && !server.isEdited ? doneAction(t) : server.action}
        onClose={onClose}
      />
    </>
  );
}

/**
 * Copies a scope's stored configuration as it is at the time of the call, without following later
 * changes. Absent addresses and keys become empty strings, so that isStored can compare an
 * untouched draft with === and find it equal.
 */
export function readScopeDraft(scope: InferenceScope): ScopeDraft {
  const {
    provider,
    model,
    cloudBaseUrl = '',
    remoteUrl = '',
    customApiKey = '',
  } = selectResolvedLLMConfig(getSettings(), scope);
  return { provider, model, cloudBaseUrl, remoteUrl, customApiKey };
}

/** Stored at once, beside the draft. */
function DisableThinkingToggle({
  scope,
  provider,
  model,
}: {
  scope: InferenceScope;
  provider: string;
  model: string;
}) {
  const { t } = useTranslation();
  // Read from the store and not from the draft, since the draft has no such field.
  const isDisabled = useSettingsStore((state) => selectResolvedLLMConfig(state, scope).disableThinking);
  // Comes after the hooks, which have to run in the same order at each render. Where a provider
  // takes any model, the registry can't be relied on to know it, so the toggle shows whatever the
  // model is.
  if (!takesAnyModel(provider) && !getCloudModel(model)?.supportsThinking) return null;
  return (
    <Card>
      <SettingsToggleRow
        title={t('reasoning.disableThinking.label')}
        description={t('reasoning.disableThinking.help')}
        checked={isDisabled}
        onChange={(disableThinking) => setResolvedLLMConfig(scope, { disableThinking })}
      />
    </Card>
  );
}

type ScopePaneProps = PaneProps & ScopeDraftProps & { scope: InferenceScope };

/**
 * Compares just the fields that choice holds. A pane that leaves out the address of the other mode
 * is therefore not kept from "Done" by it.
 */
function isStored(scope: InferenceScope, choice: Partial<ScopeDraft>): boolean {
  const stored = readScopeDraft(scope);
  return Object.entries(choice).every(([role, value]) => stored[role as keyof ScopeDraft] === value);
}

/**
 * A field missing from choice is missing from the patch too. The local model is released after the
 * scope has its new mode, so that the release already finds the new settings.
 */
function applyRemoteChoice(scope: InferenceScope, mode: InferenceMode, choice: Partial<ScopeDraft>): void {
  setResolvedLLMConfig(scope, { mode, cloudMode: 'byok', ...choice });
  releaseLocalLanguageModel();
}

/**
 * The footer decides in a fixed order: an incomplete choice asks for a model, a stored one shows
 * "Done", and after that the key matters. A choice that is already in use thus keeps "Done" even
 * when its key is gone.
 */
export function CloudScopePane({ scope, draft, onChange, isCurrent, onClose }: ScopePaneProps) {
  const { t } = useTranslation();
  // Without remoteUrl, taking a provider neither compares nor overwrites the address of the user's
  // own server.
  const { remoteUrl: _, ...choice } = draft;
  const { provider, model } = choice;
  // Read from the draft once, when the pane mounts. Later changes to the draft don't move the tab.
  const [tab, setTab] = useState(() => firstTabOf(draft));
  // Whoever looks at another provider would take "Done" for its choice
  const isComplete = tab === provider && model !== '' && isProviderValidForMode(provider, 'providers');
  // A custom endpoint is never held up for a missing key.
  const hasKey = useSettingsStore((state) => provider === 'custom' || providerHasKey(state, provider));
  const use = {
    label: t('settingsView.picker.use', { model: getCloudModel(model)?.name ?? model }),
    apply: () => applyRemoteChoice(scope, 'providers', choice),
  };
  const change = hasKey ? use : keyFirstAction(t);
  return (
    <>
      <ReasoningModelSelector draft={draft} onChange={onChange} tab={tab} onTabChange={setTab} />
      <DisableThinkingToggle scope={scope} provider={provider} model={model} />
      <PickerFooter
        primary={
          !isComplete
            ? pickModelAction(t)
            : isCurrent && isStored(scope, choice) && hasOwnModel(scope)
              ? doneAction(t)
              : change
        }
        onClose={onClose}
      />
    </>
  );
}

/** The model for screenshots counts only once it was picked for them, even if it is the assistant's own. */
const hasOwnModel = (scope: InferenceScope): boolean =>
  scope !== 'dictationAgentVision' || getSettings().dictationAgentVisionModel !== '';

export function ScopeServerPane({ scope, draft, onChange, isCurrent, onClose }: ScopePaneProps) {
  const { t } = useTranslation();
  // That of a provider would be asked of a server which has never heard of it
  const [hasChosen, setChosen] = useState(isCurrent || draft.provider === 'custom');
  // Example: the draft holds a provider's model and the pane isn't current. hasChosen is false, so
  // the field shows '', isComplete is false and the button can't be pressed until a model is
  // entered.
  const { cloudBaseUrl: _, ...choice } = { ...draft, model: hasChosen ? draft.model : '' };
  const isComplete = choice.remoteUrl.trim() !== '' && choice.model.trim() !== '';
  const use = {
    label: t('settingsView.picker.useServer'),
    apply: isComplete && (() => applyRemoteChoice(scope, 'self-hosted', choice)),
  };
  return (
    <>
      <CustomEndpointSettings
        baseUrl={draft.remoteUrl}
        setBaseUrl={(remoteUrl) => onChange({ remoteUrl })}
        baseUrlPlaceholder="http://192.168.1.20:11434/v1"
        help={t('reasoning.selfHosted.endpointHelp')}
        apiKey={draft.customApiKey}
        setApiKey={(customApiKey) => onChange({ customApiKey })}
        model={choice.model}
        setModel={(model) => {
          // Without this, choice.model would stay empty and the field would hide what was just
          // typed into the draft.
          setChosen(true);
          onChange({ model });
        }}
      />
      <DisableThinkingToggle scope={scope} provider="custom" model={choice.model} />
      <PickerFooter primary={isCurrent && isStored(scope, choice) ? doneAction(t) : use} onClose={onClose} />
    </>
  );
}

/** Whether the maker's cloud can be used, and what becomes of the user's words there. */
function OrvaneCloudStatusCard({ isChat }: { isChat: boolean }) {
  const { t } = useTranslation();
  // A status other than these two leaves just the privacy note in the card.
  const status = orvaneCloudReadiness(useAccountState());
  return (
    <Card>
      {status === 'signedOut' && (
        <CardRow title={t('orvaneCloud.status.signedOut')}>
          <SettingsButton onClick={signIn}>{t('orvaneCloud.actions.signIn')}</SettingsButton>
        </CardRow>
      )}
      {status === 'unavailable' && (
        <SettingsWarningStrip>{t('orvaneCloud.status.unavailable')}</SettingsWarningStrip>
      )}
      <CardBlock className="kit-note">
        {isChat ? t('orvaneCloud.chat.privacy') : t('orvaneCloud.privacy')}
      </CardBlock>
    </Card>
  );
}

/**
 * Chat needs the readiness to be 'ready', while other scopes need just account.available. If the
 * pane is current, "Done" shows whatever the state of the account.
 */
export function OrvaneCloudPane({ scope, isCurrent, onClose }: PaneProps & { scope: InferenceScope }) {
  const { t } = useTranslation();
  const account = useAccountState();
  const isChat = scope === 'chatIntelligence';
  const canUse = isChat ? orvaneCloudReadiness(account) === 'ready' : account.available;
  const use = {
    label: t('settingsView.picker.use', { model: t('orvaneCloud.name') }),
    apply: canUse && (() => chooseOrvaneCloudForScope(scope)),
  };
  return (
    <>
      <OrvaneCloudStatusCard isChat={isChat} />
      <PickerFooter primary={isCurrent ? doneAction(t) : use} onClose={onClose} />
    </>
  );
}

import type { TFunction } from 'i18next';
import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import type { InferenceScope } from '../../../shared/config/inferenceScopes.ts';
import { SECRET_SLOTS } from '../../../shared/config/secretSlots.ts';
import { getCloudModel, getLocalModel, getProviderDisplayName } from '../../speech/modelRegistry.ts';
import { getTranscriptionProvider } from '../../speech/transcriptionProviders.ts';
import { type ResolvedLLMConfig, type SettingsFields, selectResolvedLLMConfig } from '../index.ts';
import { speechModelDisplayName } from '../models/modelCatalogs.ts';
import { OWN_ENGINE_LOGO, smallRecogniserName } from '../models/smallRecogniser.ts';
import { type JobTag, LLM_JOBS, type LlmJobTag, type SpeechModelJob } from './jobs.ts';
import {
  engineLabel,
  engineLogoId,
  resolvePostMeetingEngineChoice,
  speechLogoId,
} from './postMeetingEngines.ts';
import { readJobSpeechRoute, type SpeechRoute, splitEngineId } from './speechRoutes.ts';

export type LaneWhere =
  | { kind: 'off' }
  | { kind: 'local' }
  | { kind: 'provider'; provider: string; providerName: string }
  | { kind: 'selfHosted'; host: string | null };

export type LaneWarning =
  | { code: 'noModel' }
  | { code: 'notDownloaded' }
  /** The built-in engine runs on whichever speech model there is, and there is none. */
  | { code: 'noSpeechModel' }
  | { code: 'noEndpoint' }
  | { code: 'noKey'; providerName: string }
  | { code: 'fallback'; model: string; fallback: string };

/** One job in a line: where it runs, on what, and why it cannot. Every view that says whether something works asks here. */
export interface JobLane {
  where: LaneWhere;
  model: string | null;
  /** What is missing. Null for a job that can run, and until the service has said what is on the disk. */
  warning: LaneWarning | null;
  logo: string | null;
  /** Summaries have no model of their own. */
  inheritsFrom?: 'cleanup';
  /** The assistant's model for screenshots. */
  vision?: JobLane;
}

export type JobLanes = Readonly<Record<JobTag, JobLane>>;

/** What only the service knows about the local engines. */
interface LocalEngineFacts {
  engines?: readonly ReprocessEngine[] | null;
  stoodInModels?: readonly string[];
}

export const EMPTY_JOB_LANE: JobLane = { where: { kind: 'off' }, model: null, warning: null, logo: null };

/** With its port. A text that is no address stands for itself. */
export function endpointHost(address = ''): string | null {
  const text = address.trim();
  return (URL.canParse(text) && new URL(text).host) || text || null;
}

/** A provider that takes no key counts as having one. */
export function providerHasKey(state: SettingsFields, provider: string): boolean {
  const holds = (value: string) => value.trim() !== '';
  if (provider === 'corti' && holds(state.cortiClientId) && holds(state.cortiClientSecret)) return true;
  const slot = SECRET_SLOTS.find(({ base }) => base === provider);
  return !slot || holds(state[slot.storeKey]);
}

const localLane = (model: string | null, logo: string | null): JobLane => ({
  where: { kind: 'local' },
  model,
  warning: model ? null : { code: 'noModel' },
  logo,
});

function serverLane(address: string | undefined, model: string | null): JobLane {
  const host = endpointHost(address);
  return {
    where: { kind: 'selfHosted', host },
    model,
    warning: host ? null : { code: 'noEndpoint' },
    logo: null,
  };
}

interface CloudChoice {
  provider: string;
  name: string;
  baseUrl: string | undefined;
  model: string | null;
}

function cloudWarning(
  state: SettingsFields,
  { provider, name, baseUrl, model }: CloudChoice,
): LaneWarning | null {
  if (!provider || !model) return { code: 'noModel' };
  if (provider === 'custom') return endpointHost(baseUrl) ? null : { code: 'noEndpoint' };
  return providerHasKey(state, provider) ? null : { code: 'noKey', providerName: name };
}

/** A provider of the user's own is named after its server. */
const providerWhere = ({ provider, name, baseUrl }: CloudChoice): LaneWhere => ({
  kind: 'provider',
  provider,
  providerName: (provider === 'custom' && endpointHost(baseUrl)) || name,
});

const cloudLane = (state: SettingsFields, choice: CloudChoice): JobLane => ({
  where: providerWhere(choice),
  model: choice.model,
  warning: cloudWarning(state, choice),
  logo: choice.provider || null,
});

function localSpeechLane(
  { localProvider, localModel }: SpeechRoute,
  { engines, stoodInModels }: LocalEngineFacts,
): JobLane {
  if (!localModel) return localLane(null, null);
  if (localProvider === 'whisper' && stoodInModels?.includes(localModel))
    return localLane(smallRecogniserName(), OWN_ENGINE_LOGO);
  const id = `${localProvider}:${localModel}`;
  const lane = localLane(engineLabel(id), speechLogoId(localProvider, localModel));
  const isMissing = engines?.some((engine) => engine.id === id && !engine.downloaded);
  return isMissing ? { ...lane, warning: { code: 'notDownloaded' } } : lane;
}

export function speechLane(state: SettingsFields, route: SpeechRoute, facts: LocalEngineFacts = {}): JobLane {
  const { mode } = route;
  if (mode === 'local') return localSpeechLane(route, facts);
  if (mode === 'self-hosted') return serverLane(route.serverUrl, route.serverModel.trim() || null);
  const provider = route.cloudProvider.trim();
  const listed = getTranscriptionProvider(provider);
  const modelId = route.cloudModel.trim() || listed?.models[0]?.id;
  return cloudLane(state, {
    provider,
    name: listed?.name ?? getProviderDisplayName(provider),
    baseUrl: route.cloudBaseUrl,
    model: listed?.models.find(({ id }) => id === modelId)?.name ?? modelId ?? null,
  });
}

export function scopeModelLabel({
  mode,
  provider,
  model,
}: Pick<ResolvedLLMConfig, 'mode' | 'provider' | 'model'>): string | null {
  if (!model.trim()) return null;
  if (mode === 'local') return getLocalModel(model)?.name ?? model;
  if (mode === 'self-hosted') return model;
  return provider === 'orvane'
    ? getProviderDisplayName(provider)
    : (getCloudModel(model, provider)?.name ?? model);
}

export function scopeLane(state: SettingsFields, scope: InferenceScope): JobLane {
  const config = selectResolvedLLMConfig(state, scope);
  const model = scopeModelLabel(config);
  const provider = config.provider.trim();
  if (config.mode === 'local') return localLane(model, getLocalModel(config.model) ? provider : null);
  if (config.mode === 'self-hosted') return serverLane(config.remoteUrl, model);
  return cloudLane(state, {
    provider,
    name: getProviderDisplayName(provider),
    baseUrl: config.cloudBaseUrl,
    model,
  });
}

function postMeetingLane(state: SettingsFields, engines: readonly ReprocessEngine[] | null = null): JobLane {
  const { label, effectiveId, effectiveLabel, fallbackKey } = resolvePostMeetingEngineChoice(
    engines,
    state.postMeetingEngineId,
  );
  const runner = engines?.find(({ id }) => id === effectiveId);
  const lane = localLane(label, engineLogoId(runner ?? splitEngineId(effectiveId)));
  if (runner && !runner.downloaded) return { ...lane, warning: { code: 'noSpeechModel' } };
  return fallbackKey
    ? { ...lane, warning: { code: 'fallback', model: label, fallback: effectiveLabel } }
    : lane;
}

const hasVisionModel = (state: SettingsFields): boolean =>
  state.useDictationAgent &&
  state.voiceAgentScreenContext &&
  state.useDictationAgentVisionModel &&
  state.dictationAgentVisionModel.trim() !== '';

export function buildJobLanes(state: SettingsFields, facts: LocalEngineFacts = {}): JobLanes {
  const speech = (job: SpeechModelJob) => speechLane(state, readJobSpeechRoute(state, job), facts);
  const language = (tag: LlmJobTag) =>
    LLM_JOBS[tag].isOn(state) ? scopeLane(state, LLM_JOBS[tag].scope) : EMPTY_JOB_LANE;
  const summary = language('summary');
  const isInherited = summary.model !== null && !state.noteFormattingModel.trim();
  return {
    summary: { ...summary, ...(isInherited && { inheritsFrom: 'cleanup' }) },
    chat: language('chat'),
    cleanup: language('cleanup'),
    agent: {
      ...language('agent'),
      ...(hasVisionModel(state) && { vision: scopeLane(state, 'dictationAgentVision') }),
    },
    translation: language('translation'),
    dictation: speech('dictation'),
    liveMeeting: speech('liveMeeting'),
    postMeeting: postMeetingLane(state, facts.engines),
    upload: speech('upload'),
  };
}

/** A download mends it. */
export const lacksModel = (warning: LaneWarning | null): boolean =>
  warning !== null && ['noModel', 'notDownloaded', 'noSpeechModel'].includes(warning.code);

/** The key of what a speech job lacks, in two or three words. */
export function missingSpeechText(warning: LaneWarning): string {
  if (lacksModel(warning)) return 'sidebar.status.noModel';
  return warning.code === 'noKey' ? 'sidebar.status.noKey' : 'sidebar.status.noEndpoint';
}

export function laneWarningText(warning: LaneWarning, t: TFunction): string {
  switch (warning.code) {
    case 'noKey':
      return t('settingsPage.models.warning.noKey', { provider: warning.providerName });
    case 'noEndpoint':
      return t('settingsPage.models.warning.noEndpoint');
    case 'fallback':
      return t('settingsPage.models.warning.fallback', { model: warning.model, fallback: warning.fallback });
    case 'noModel':
      return t('settingsPage.models.warning.noModel');
    case 'notDownloaded':
      return t('settingsPage.models.warning.notDownloaded');
    case 'noSpeechModel':
      return t('settingsPage.models.warning.noSpeechModel');
  }
}

export const shortModelLabel = ({ model, logo }: JobLane): string =>
  speechModelDisplayName(model ?? '', logo);

import type { TFunction } from 'i18next';
import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import type { InferenceScope } from '../../../shared/config/inferenceScopes.ts';
import { getTranscriptionProvider } from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import { getCloudModel, getLocalModel, getProviderDisplayName } from '../../speech/modelRegistry.ts';
import {
  type JobRoute,
  jobRoute,
  type SettingsFields,
  type SpeechModelJob,
  splitEngineId,
} from '../index.ts';
import { speechModelDisplayName } from '../models/modelCatalogs.ts';
import { OWN_ENGINE_LOGO, smallRecogniserName } from '../models/smallRecogniser.ts';
import { type JobTag, LLM_JOBS, type LlmJobTag } from './jobs.ts';
import {
  engineLabel,
  engineLogoId,
  resolvePostMeetingEngineChoice,
  speechLogoId,
} from './postMeetingEngines.ts';

type LaneWhere =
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

const WARNINGS = { model: 'noModel', address: 'noEndpoint' } as const;

function whereOf({ mode, provider, address }: JobRoute, providerName: string): LaneWhere {
  if (mode === 'local') return { kind: 'local' };
  const host = endpointHost(address);
  if (mode === 'self-hosted') return { kind: 'selfHosted', host };
  // A provider of the user's own is named after its server
  return { kind: 'provider', provider, providerName: (provider === 'custom' && host) || providerName };
}

/** A route in the words of the views. */
function laneOf(
  route: JobRoute,
  { model, logo, providerName }: Pick<JobLane, 'model' | 'logo'> & { providerName: string },
): JobLane {
  const { lacks } = route;
  return {
    where: whereOf(route, providerName),
    model,
    warning: lacks === 'key' ? { code: 'noKey', providerName } : lacks && { code: WARNINGS[lacks] },
    logo,
  };
}

const localLane = (model: string, logo: string): JobLane => ({
  where: { kind: 'local' },
  model,
  warning: null,
  logo,
});

function localSpeechLane(route: JobRoute, { engines, stoodInModels }: LocalEngineFacts): JobLane {
  const { provider, model } = route;
  if (!model) return laneOf(route, { model: null, logo: null, providerName: '' });
  if (provider === 'whisper' && stoodInModels?.includes(model))
    return localLane(smallRecogniserName(), OWN_ENGINE_LOGO);
  const id = `${provider}:${model}`;
  const lane = localLane(engineLabel(id), speechLogoId(provider, model));
  const isMissing = engines?.some((engine) => engine.id === id && !engine.downloaded);
  return isMissing ? { ...lane, warning: { code: 'notDownloaded' } } : lane;
}

function speechLane(state: SettingsFields, job: SpeechModelJob, facts: LocalEngineFacts): JobLane {
  const route = jobRoute(state, job);
  if (route.mode === 'local') return localSpeechLane(route, facts);
  const { provider, model } = route;
  const listed = getTranscriptionProvider(provider);
  return laneOf(route, {
    model: (listed?.models.find(({ id }) => id === model)?.name ?? model) || null,
    logo: provider || null,
    providerName: listed?.name ?? getProviderDisplayName(provider),
  });
}

function modelName({ mode, provider, model }: JobRoute): string | null {
  if (!model) return null;
  if (mode === 'local') return getLocalModel(model)?.name ?? model;
  if (mode === 'self-hosted') return model;
  return provider === 'orvane'
    ? getProviderDisplayName(provider)
    : (getCloudModel(model, provider)?.name ?? model);
}

/** Whether its job is switched on or not. */
export function scopeLane(state: SettingsFields, scope: InferenceScope): JobLane {
  const route = jobRoute(state, scope);
  const { mode, provider, model } = route;
  const hasLogo = mode === 'providers' || (mode === 'local' && getLocalModel(model));
  return laneOf(route, {
    model: modelName(route),
    logo: (hasLogo && provider) || null,
    providerName: getProviderDisplayName(provider),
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
  const speech = (job: SpeechModelJob) => speechLane(state, job, facts);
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

/** What would stop without the provider's key. */
export function jobsAtProvider(state: SettingsFields, provider: string): JobTag[] {
  const runsThere = ({ where }: JobLane) => where.kind === 'provider' && where.provider === provider;
  return (Object.entries(buildJobLanes(state)) as Array<[JobTag, JobLane]>)
    .filter(([, lane]) => runsThere(lane) || (lane.vision && runsThere(lane.vision)))
    .map(([tag]) => tag);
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

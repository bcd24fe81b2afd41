import {
  INFERENCE_MODES,
  type InferenceMode,
  type InferenceScope,
} from '../../../shared/config/inferenceScopes.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isOrvaneCloudSelection, ORVANE_CLOUD_SELECTION } from '../../../shared/reasoning/orvaneCloud.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { isProviderValidForMode } from '../../speech/modelRegistry.ts';
import {
  getSettings,
  jobRoute,
  type SettingsFields,
  selectResolvedLLMConfig,
  setResolvedLLMConfig,
} from '../index.ts';
import { isSpeechJob, LLM_JOBS, type ModelJob } from './jobs.ts';

/** The maker's cloud is a mode of its own in the picker, though the settings hold it as a provider. */
export type PickerMode = InferenceMode | 'orvane';

export function pickerModesForJob(job: ModelJob): readonly PickerMode[] {
  if (job === 'postMeeting') return ['local'];
  if (job === 'dictationAgentVision') return ['providers'];
  return job === 'noteFormatting' || job === 'chatIntelligence'
    ? [...INFERENCE_MODES, 'orvane']
    : INFERENCE_MODES;
}

export function currentPickerMode(state: SettingsFields, job: ModelJob): PickerMode {
  if (job === 'postMeeting') return 'local';
  if (isSpeechJob(job)) return jobRoute(state, job).mode;
  const config = selectResolvedLLMConfig(state, job);
  return isOrvaneCloudSelection(config) ? 'orvane' : config.mode;
}

export const chooseOrvaneCloudForScope = (scope: InferenceScope): void =>
  setResolvedLLMConfig(scope, ORVANE_CLOUD_SELECTION);

export const selectLocalScopeModel = (scope: InferenceScope, provider: string, model: string): void =>
  setResolvedLLMConfig(scope, { mode: 'local', cloudMode: 'byok', provider, model });

/** Frees the memory of the local language model. The service spares a server that is at work. */
export const releaseLocalLanguageModel = (): void =>
  void bridge
    .llamaServerStop()
    .catch((error) =>
      logger.warn('The language-model server did not stop', { error: messageOf(error) }, 'settings'),
    );

/** Moves a scope to another mode. A provider that cannot serve there is forgotten, with its model. */
export function switchScopeMode(scope: InferenceScope, mode: PickerMode): void {
  if (mode === 'orvane') {
    chooseOrvaneCloudForScope(scope === 'chatIntelligence' ? scope : 'noteFormatting');
    return;
  }
  const { provider } = selectResolvedLLMConfig(getSettings(), scope);
  const canServe = provider !== 'orvane' && isProviderValidForMode(provider, mode);
  setResolvedLLMConfig(scope, { mode, cloudMode: 'byok', ...(!canServe && { provider: '', model: '' }) });
  const anyStaysLocal = Object.values(LLM_JOBS).some(
    (job) => selectResolvedLLMConfig(getSettings(), job.scope).mode === 'local',
  );
  if (mode === 'self-hosted' && !anyStaysLocal) releaseLocalLanguageModel();
}

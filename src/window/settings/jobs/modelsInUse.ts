import type { TFunction } from 'i18next';
import type { ReprocessEngine } from '../../../shared/bridge/postMeetingRecords.ts';
import { jobRoute, type SettingsFields, splitEngineId } from '../index.ts';
import { type LocalModelOption, localModelDescription } from '../models/modelCatalogs.ts';
import { type JobTag, jobLabels, LLM_JOBS, type LlmJobTag, SPEECH_JOB_TAGS } from './jobs.ts';
import { resolvePostMeetingEngineChoice } from './postMeetingEngines.ts';

/** Names a model on the disk across jobs. The NVIDIA and the Cohere family share one folder. */
export const downloadedModelKey = (family: string, model: string): string =>
  `${family === 'nvidia' || family === 'cohere' ? 'parakeet' : family}:${model}`;

/** Null for an engine that brings its own model. */
export function engineModelKey(engineId: string): string | null {
  const { provider, model } = splitEngineId(engineId);
  return ['whisper', 'nvidia', 'cohere'].includes(provider) ? downloadedModelKey(provider, model) : null;
}

/** The jobs that run on each local model, also those that only take it over from another job or the built-in engine. */
export function modelsInUseByJob(
  state: SettingsFields,
  engines: readonly ReprocessEngine[] | null,
): Map<string, JobTag[]> {
  const { chosenId, effectiveId } = resolvePostMeetingEngineChoice(engines, state.postMeetingEngineId);
  const runner = engines?.find(({ id }) => id === effectiveId)?.runs ?? effectiveId;
  // One that was chosen and cannot run at the moment is wanted all the same
  const afterMeetings = new Set([chosenId, runner].map(engineModelKey));
  const used = new Map<string, JobTag[]>();
  const add = (key: string | null, tag: JobTag) => key && used.set(key, [...(used.get(key) ?? []), tag]);

  for (const job of SPEECH_JOB_TAGS) {
    const { mode, provider, model } = jobRoute(state, job);
    if (mode === 'local') add(downloadedModelKey(provider, model), job);
    if (job === 'dictation') for (const key of afterMeetings) add(key, 'postMeeting');
  }
  for (const [tag, { scope, isOn }] of Object.entries(LLM_JOBS)) {
    const { mode, model } = jobRoute(state, scope);
    if (isOn(state) && mode === 'local' && model) add(downloadedModelKey('llm', model), tag as LlmJobTag);
  }
  return used;
}

/** What a model is good for and, once it is on the disk, what else uses it. */
export function modelDescriptionLine(
  model: LocalModelOption,
  isInstalled: boolean,
  usedBy: readonly JobTag[],
  t: TFunction,
): string {
  const installed =
    usedBy.length > 0
      ? t('settingsView.picker.installedAlsoUsed', { jobs: jobLabels(usedBy, t) })
      : t('settingsView.picker.installed');
  return [localModelDescription(model, t), isInstalled && installed]
    .filter(Boolean)
    .join(t('common.sentenceGap'));
}

import type { TFunction } from 'i18next';
import type { InferenceScope } from '../../../shared/config/inferenceScopes.ts';
import type { SettingsFields, SpeechModelJob } from '../index.ts';

export const SPEECH_JOB_TAGS = ['dictation', 'liveMeeting', 'upload'] as const satisfies SpeechModelJob[];

/** What the user picks a model for. */
export type ModelJob = SpeechModelJob | 'postMeeting' | InferenceScope;

/** Each language-model job under the word that names it in lists, with the switch that turns it off. */
export const LLM_JOBS = {
  cleanup: { scope: 'dictationCleanup', isOn: (settings) => settings.useCleanupModel },
  agent: { scope: 'dictationAgent', isOn: (settings) => settings.useDictationAgent },
  translation: { scope: 'dictationTranslation', isOn: (settings) => settings.useDictationTranslation },
  summary: { scope: 'noteFormatting', isOn: (_settings) => true },
  chat: { scope: 'chatIntelligence', isOn: (_settings) => true },
} as const satisfies Record<string, { scope: InferenceScope; isOn(settings: SettingsFields): boolean }>;

export type LlmJobTag = keyof typeof LLM_JOBS;
export type JobTag = SpeechModelJob | 'postMeeting' | LlmJobTag;

export const isSpeechJob = (job: ModelJob): job is SpeechModelJob =>
  SPEECH_JOB_TAGS.some((tag) => tag === job);

export const jobLabel = (tag: JobTag, t: TFunction): string => t(`settingsView.jobs.${tag}`);

export const jobLabels = (tags: readonly JobTag[], t: TFunction): string =>
  tags.map((tag) => jobLabel(tag, t)).join(t('common.listSeparator'));

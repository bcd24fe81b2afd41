/*
 * Keeps the state of the first run in the preferences, so that it can go on after a restart. A
 * session is stored as JSON, with its current step once more under a key of its own. Loading tries
 * the record first, and if that is refused, starts a new session at the step that stands alone. A
 * wrong version, step, mode, flag or cloud choice refuses the whole record, while the history and
 * the resume details are repaired piece by piece.
 */
import { fieldsOf, isRecord, parseJson, textOf } from '../../shared/looseJson.ts';
import { readPreference, removePreference, writePreference } from '../preferences.ts';
import {
  canonicalIndex,
  isOnboardingStepId,
  legacyOnboardingStep,
  type OnboardingStepId,
  type SetupJob,
  type SetupMode,
} from './steps.ts';

/** Never a key. */
export interface ProviderStepDraft {
  /**
   * The first two belong to a listed provider, the last two to a server of the user's own. Empty
   * text stands for no entry.
   */
  selectedProvider: string;
  selectedModel: string;
  baseUrl: string;
  customModel: string;
}

export interface LocalModelStepDraft {
  provider: string;
  modelId: string;
}

/** A model that was chosen while its download still ran. */
export interface PendingLocalModelSelection extends LocalModelStepDraft {
  /** It was added in the settings, or its step was skipped: it goes to the jobs without a model, and replaces none. */
  fillsGaps?: boolean;
  /** Those that were begun before it. One that comes sooner serves until this one is there. */
  standIns?: readonly LocalModelStepDraft[];
}

export interface CloudChoices {
  summaries: boolean;
  chat: boolean;
}

export interface OnboardingResumeState {
  dictationHotkeyConfirmed: boolean;
  assistantHotkeyConfirmed: boolean;
  dictationDemoCompleted: boolean;
  assistantDemoCompleted: boolean;
  /**
   * The keys are the ids of the steps on which the drafts are entered.
   */
  byok: Partial<Record<`byok-${SetupJob}`, ProviderStepDraft>>;
  localModels: Partial<Record<`local-${SetupJob}`, LocalModelStepDraft>>;
}

/** All that an interrupted first run needs to go on. What the user has chosen for good is in the settings. */
export interface OnboardingSession {
  version: 2;
  currentStepId: OnboardingStepId;
  /** The steps that were left going forward, oldest first. */
  history: readonly OnboardingStepId[];
  /**
   * Null until the user has chosen, and the flow then ends at the step of that choice.
   */
  setupMode: SetupMode | null;
  selfHostedRequested: boolean;
  cloudSetupRequested: boolean;
  cloudChoices: CloudChoices;
  localSetupPending: boolean;
  /** Outlives the relaunch that macOS asks for after the grant. */
  screenContextRequested: boolean;
  resume: OnboardingResumeState;
}

const SESSION_KEY = 'onboardingSessionV2';
const STEP_KEY = 'onboardingCurrentStep';

/**
 * Each may be absent from a record, which reads as false, but one that is there must be a boolean.
 */
const FLAGS = ['selfHostedRequested', 'screenContextRequested', 'localSetupPending', 'cloudSetupRequested'];
const DEFAULT_CLOUD_CHOICES: CloudChoices = { summaries: true, chat: true };

/**
 * Any record gives a draft, even one without the two fields. Callers that need a real model have
 * to look at `modelId` themselves.
 */
export function parseLocalModelDraft(stored: unknown): LocalModelStepDraft | undefined {
  return isRecord(stored)
    ? { provider: textOf(stored.provider), modelId: textOf(stored.modelId) }
    : undefined;
}

function parseProviderDraft(stored: unknown): ProviderStepDraft | undefined {
  if (!isRecord(stored)) return undefined;
  return {
    selectedProvider: textOf(stored.selectedProvider),
    selectedModel: textOf(stored.selectedModel),
    baseUrl: textOf(stored.baseUrl),
    customModel: textOf(stored.customModel),
  };
}

/**
 * Accepts anything and answers a full state, so an empty object gives the blank one of a new
 * session. Flags count only when they are exactly true: the text 'true' reads as false.
 */
function parseResume(stored: unknown): OnboardingResumeState {
  const resume = fieldsOf(stored);
  const [byok, local] = [fieldsOf(resume.byok), fieldsOf(resume.localModels)];
  return {
    dictationHotkeyConfirmed: resume.dictationHotkeyConfirmed === true,
    assistantHotkeyConfirmed: resume.assistantHotkeyConfirmed === true,
    dictationDemoCompleted: resume.dictationDemoCompleted === true,
    assistantDemoCompleted: resume.assistantDemoCompleted === true,
    byok: {
      'byok-dictation': parseProviderDraft(byok['byok-dictation']),
      'byok-assistant': parseProviderDraft(byok['byok-assistant']),
    },
    localModels: {
      'local-dictation': parseLocalModelDraft(local['local-dictation']),
      'local-assistant': parseLocalModelDraft(local['local-assistant']),
    },
  };
}

/** For a record from before steps could be resumed: whoever is past a hotkey's step has confirmed it. */
const resumeFromStep = (step: OnboardingStepId): OnboardingResumeState =>
  parseResume({
    dictationHotkeyConfirmed: canonicalIndex(step) > canonicalIndex('dictation-hotkey'),
    assistantHotkeyConfirmed: canonicalIndex(step) > canonicalIndex('assistant-hotkey'),
  });

export const createOnboardingSession = (
  currentStepId: OnboardingStepId = 'permissions',
): OnboardingSession => ({
  version: 2,
  currentStepId,
  history: [],
  setupMode: null,
  selfHostedRequested: false,
  cloudSetupRequested: false,
  cloudChoices: DEFAULT_CLOUD_CHOICES,
  localSetupPending: false,
  screenContextRequested: false,
  resume: parseResume({}),
});

export function parseOnboardingSession(text: string | null): OnboardingSession | null {
  const stored = fieldsOf(parseJson(text ?? ''));
  // The default serves a record without the field. One that has `cloudChoices` but lacks a part of
  // it is refused below.
  const { version, currentStepId, history, cloudChoices = DEFAULT_CLOUD_CHOICES } = stored;
  // A stored 'cloud' reads as no choice made, so the user is asked again. A missing mode stays
  // undefined and is refused, because null is the one way to say that none was chosen.
  const setupMode = stored.setupMode === 'cloud' ? null : stored.setupMode;
  const { summaries, chat } = fieldsOf(cloudChoices);
  if (version !== 2 || !isOnboardingStepId(currentStepId) || !Array.isArray(history)) return null;
  if (setupMode !== null && setupMode !== 'byok' && setupMode !== 'local') return null;
  if (FLAGS.some((flag) => flag in stored && typeof stored[flag] !== 'boolean')) return null;
  if (typeof summaries !== 'boolean' || typeof chat !== 'boolean') return null;
  // Built field by field, so unknown properties are dropped. The request for the cloud is kept
  // only with the local mode. Without `resume` the confirmed hotkeys follow from the step:
  // 'dictation-demo' is at 7 in the canonical order, past 'dictation-hotkey' at 5 but before
  // 'assistant-hotkey' at 9, so just the first counts as confirmed.
  return {
    version,
    currentStepId,
    history: history.filter(isOnboardingStepId),
    setupMode,
    selfHostedRequested: stored.selfHostedRequested === true,
    cloudSetupRequested: stored.cloudSetupRequested === true && setupMode === 'local',
    cloudChoices: { summaries, chat },
    localSetupPending: stored.localSetupPending === true,
    screenContextRequested: stored.screenContextRequested === true,
    resume: 'resume' in stored ? parseResume(stored.resume) : resumeFromStep(currentStepId),
  };
}

/**
 * A missing record and a refused one take the same way: the progress is lost, but not the step.
 */
export const loadOnboardingSession = (): OnboardingSession =>
  parseOnboardingSession(readPreference(SESSION_KEY)) ??
  createOnboardingSession(legacyOnboardingStep(readPreference(STEP_KEY)));

export function storeOnboardingSession(session: OnboardingSession): void {
  writePreference(SESSION_KEY, JSON.stringify(session));
  // The fallback for `loadOnboardingSession` when it refuses the record above, so both have to be
  // written together.
  writePreference(STEP_KEY, session.currentStepId);
}

/**
 * Both have to go. A step left behind would make the next session start there and not at the
 * beginning.
 */
export function forgetOnboardingSession(): void {
  removePreference(SESSION_KEY);
  removePreference(STEP_KEY);
}

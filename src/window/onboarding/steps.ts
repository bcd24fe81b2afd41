import { type JobTag, LLM_JOBS } from '../settings/jobs/jobs.ts';

/** In their canonical order. Some are shown by no flow; a stored record may still name them. */
export const ONBOARDING_STEP_IDS = [
  'auth',
  'required-models',
  'permissions',
  'languages',
  'use-cases',
  'dictation-hotkey',
  'activation-mode',
  'dictation-demo',
  'notes',
  'assistant-hotkey',
  'assistant-demo',
  'setup-choice',
  'byok-dictation',
  'byok-assistant',
  'local-dictation',
  'local-assistant',
  'cloud',
  'finish',
] as const;

export type OnboardingStepId = (typeof ONBOARDING_STEP_IDS)[number];

/** `byok` is the user's own provider key or own server. */
export type SetupMode = 'byok' | 'local';

/** What a model is chosen for. Each has one step in either mode. */
export type SetupJob = 'dictation' | 'assistant';

/** Which of the first run's models does a job. */
export const setupJobOf = (job: JobTag): SetupJob => (job in LLM_JOBS ? 'assistant' : 'dictation');

export interface OnboardingFlowInputs {
  setupMode: SetupMode | null;
  cloudSetupRequested: boolean;
  cloudAvailable: boolean;
  /** The user went on without a speech model, so there is nothing to try yet. */
  localSetupPending: boolean;
}

export const ONBOARDING_CHAPTER_NAMES = ['shortcut', 'whereItRuns', 'models', 'tryIt', 'cloud'] as const;

export interface OnboardingChapterPosition {
  name: (typeof ONBOARDING_CHAPTER_NAMES)[number];
  /** From 0. */
  index: number;
  total: number;
}

type Steps = readonly OnboardingStepId[];
type Chapters = Partial<Record<OnboardingStepId, number>>;

const BASE_STEPS: Steps = ['permissions', 'dictation-hotkey', 'setup-choice'];

const STEP_CHAPTERS: Chapters = {
  'dictation-hotkey': 0,
  'setup-choice': 1,
  'byok-dictation': 2,
  'byok-assistant': 2,
  'local-dictation': 2,
  'local-assistant': 2,
  'dictation-demo': 3,
  cloud: 4,
};
const CLOUD_FIRST_POSITIONS: Chapters = { cloud: 2, 'local-dictation': 3, 'dictation-demo': 4 };

/** Older builds stored the step as a number. */
const LEGACY_STEPS: Steps = [
  ...Array<OnboardingStepId>(4).fill('permissions'),
  'dictation-hotkey',
  'assistant-hotkey',
  'notes',
  'setup-choice',
];

export const isOnboardingStepId = (value: unknown): value is OnboardingStepId =>
  ONBOARDING_STEP_IDS.some((id) => id === value);

export const canonicalIndex = (step: OnboardingStepId): number => ONBOARDING_STEP_IDS.indexOf(step);

export function buildOnboardingSteps(inputs: OnboardingFlowInputs): Steps {
  const { setupMode, cloudSetupRequested, cloudAvailable, localSetupPending } = inputs;
  if (!setupMode) return BASE_STEPS;
  const isLocal = setupMode === 'local';
  const demo: Steps = isLocal && localSetupPending ? [] : ['dictation-demo'];
  const cloud: Steps = cloudAvailable ? ['cloud'] : [];
  return isLocal && cloudSetupRequested && cloudAvailable
    ? [...BASE_STEPS, ...cloud, 'local-dictation', ...demo, 'finish']
    : [...BASE_STEPS, `${setupMode}-dictation`, `${setupMode}-assistant`, ...demo, ...cloud, 'finish'];
}

/** The cloud then serves the assistant, and only dictation needs a model. */
export const isCloudFirst = (steps: Steps): boolean =>
  steps.includes('cloud') && steps.indexOf('cloud') < steps.indexOf('local-dictation');

export const nextOnboardingStep = (step: OnboardingStepId, steps: Steps): OnboardingStepId | null =>
  steps[steps.indexOf(step) + 1] ?? null;

/** Of two that are as near, the one that is shown first. */
export function nearestOnboardingStep(stored: OnboardingStepId, steps: Steps): OnboardingStepId {
  const distance = (step: OnboardingStepId) => Math.abs(canonicalIndex(step) - canonicalIndex(stored));
  return steps.toSorted((one, other) => distance(one) - distance(other))[0] ?? 'permissions';
}

export function legacyOnboardingStep(stored: string | null): OnboardingStepId {
  if (isOnboardingStepId(stored)) return stored;
  return LEGACY_STEPS[Math.min(Number.parseInt(stored ?? '', 10), LEGACY_STEPS.length - 1)] ?? 'permissions';
}

export function onboardingChapter(
  step: OnboardingStepId,
  steps: Steps,
  cloudAvailable: boolean,
): OnboardingChapterPosition | null {
  const chapter = STEP_CHAPTERS[step] ?? -1;
  const name = ONBOARDING_CHAPTER_NAMES[chapter];
  if (!name || !steps.includes(step)) return null;
  const index = (isCloudFirst(steps) ? CLOUD_FIRST_POSITIONS[step] : undefined) ?? chapter;
  return { name, index, total: ONBOARDING_CHAPTER_NAMES.length - (cloudAvailable ? 0 : 1) };
}

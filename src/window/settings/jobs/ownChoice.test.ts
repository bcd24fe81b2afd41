import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { INFERENCE_SCOPES, type InferenceScope } from '../../../shared/config/inferenceScopes.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import {
  applyAssistantChoiceToAllScopes,
  applySpeechChoiceToAllScopes,
  leaveRemoteAssistants,
  selectLocalModel,
} from '../../onboarding/applyChoices.ts';
import { getSettings, jobRoute, setResolvedLLMConfig, useSettingsStore } from '../index.ts';
import { settings } from '../settings.ts';
import { loadSettings } from '../table/index.ts';
import { isSpeechJob, type ModelJob, SPEECH_JOB_TAGS } from './jobs.ts';
import { chooseOrvaneCloudForScope, selectLocalScopeModel } from './pickerModes.ts';
import { SPEECH_JOB_FIELDS, setJobSpeechMode } from './speechRoutes.ts';

const SCOPES = (Object.keys(INFERENCE_SCOPES) as InferenceScope[]).filter(
  (scope) => scope !== 'dictationAgentVision',
);
const JOBS = [...SPEECH_JOB_TAGS, ...SCOPES];

/** Where the words of each job go. */
const placesOf = (state = getSettings()) =>
  Object.fromEntries(
    JOBS.map((job) => {
      const { mode, provider, address, lacks } = jobRoute(state, job);
      return [
        job,
        lacks === 'model' ? 'nowhere' : mode === 'local' ? 'here' : `${provider} ${address}`.trim(),
      ];
    }),
  );

const toOpenAi = (scope: InferenceScope) =>
  setResolvedLLMConfig(scope, { mode: 'providers', cloudMode: 'byok', provider: 'openai', model: 'gpt-5.5' });

function chooseProvider(job: ModelJob): void {
  if (isSpeechJob(job)) {
    getSettings().switchCloudTranscriptionProvider(SPEECH_JOB_FIELDS[job].context, 'groq');
    setJobSpeechMode(job, 'providers');
  } else if (job !== 'postMeeting') toOpenAi(job);
}

async function useProviders(): Promise<void> {
  getSettings().switchCloudTranscriptionProvider('dictation', 'mistral');
  applySpeechChoiceToAllScopes('byok');
  setResolvedLLMConfig('chatIntelligence', { mode: 'providers', provider: 'anthropic', model: 'claude-x' });
  await applyAssistantChoiceToAllScopes('byok');
}

function useThisComputerAlone(): void {
  applySpeechChoiceToAllScopes('local');
  leaveRemoteAssistants();
}

const FIRST_RUNS: Record<string, () => unknown> = {
  'this computer, and no model for the assistant': useThisComputerAlone,
  'this computer, after a provider': () => useProviders().then(useThisComputerAlone),
  'this computer, and a model for the assistant': async () => {
    applySpeechChoiceToAllScopes('local');
    selectLocalModel('assistant', { provider: 'qwen', modelId: 'qwen3-4b-q4_k_m' });
    await applyAssistantChoiceToAllScopes('local');
  },
  'a provider': useProviders,
  nothing: () => undefined,
};

beforeEach(() => {
  onTestFinished(fakeService({ copySecretKey: () => ({ success: true, saved: true }) }).stop);
  settings.keep(loadSettings(() => null));
  localStorage.clear();
});

describe.each(Object.keys(FIRST_RUNS))('who has chosen %s in the first run', (name) => {
  it.each(JOBS)('sends only the words of the job "%s" to a provider that he chooses for it', async (job) => {
    await FIRST_RUNS[name]?.();
    const before = placesOf();
    if (name.startsWith('this computer'))
      expect(Object.values(before).join(' ')).toMatch(/^((here|nowhere) ?)+$/);
    chooseProvider(job);
    const after = placesOf();
    expect(after[job]).toMatch(/^(openai|groq)/);
    expect({ ...after, [job]: before[job] }).toEqual(before);
    // Also once the page is loaded anew
    const stored = loadSettings((key) => localStorage.getItem(key));
    expect(placesOf({ ...useSettingsStore.getState(), ...stored })).toEqual(after);
  });
});

it('lets summaries follow the model that tidies up while that stays on this computer', () => {
  selectLocalScopeModel('dictationCleanup', 'qwen', 'qwen3-4b-q4_k_m');
  expect(placesOf().noteFormatting).toBe('here');
  chooseOrvaneCloudForScope('chatIntelligence');
  expect(placesOf()).toMatchObject({ noteFormatting: 'here', dictationCleanup: 'here' });
});

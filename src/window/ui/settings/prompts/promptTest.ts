/*
 * Runs one sample through a prompt that may not be saved yet, and names the model and provider
 * that it goes to. A test passes through a planner for its kind, which either refuses with a
 * translated reason or gives the text, model and config to send. An accepted plan goes to the
 * reasoning service together with the resolved system prompt. The caller gets a single string in
 * each of these cases, be it a reply, a refusal or the message of a failed call.
 */
import type { TFunction } from 'i18next';
import type { ReasoningConfig } from '../../../../shared/bridge/reasoningRecords.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { logger } from '../../../logger.ts';
import { resolvePrompt, wrapCleanupTranscript } from '../../../reasoning/prompts.ts';
import { resolveDictationAgentInference } from '../../../reasoning/scopes/dictationAgentInference.ts';
import { resolveDictationTranslationInference } from '../../../reasoning/scopes/dictationTranslationInference.ts';
import { jobRoute, type PromptKind, type SettingsFields } from '../../../settings/index.ts';
import { getProviderDisplayName } from '../../../speech/modelRegistry.ts';

export type StudioKind = Exclude<PromptKind, 'chatAgent'>;

/**
 * Ids that are places and not providers. An id that is missing here is taken for a provider and
 * gets its display name from the model registry.
 */
const PLACE_NAMES: Readonly<Record<string, string>> = {
  local: 'promptStudio.test.local',
  'self-hosted': 'promptStudio.test.selfHosted',
  custom: 'promptStudio.test.customEndpoint',
  none: 'promptStudio.test.none',
};

/**
 * Folds two fields into one id: mode 'providers' with provider 'groq' gives 'groq', while mode
 * 'self-hosted' gives 'self-hosted', which the table of places knows.
 */
function cleanupProviderOf(state: SettingsFields): string {
  const { mode, provider } = jobRoute(state, 'dictationCleanup');
  return mode === 'providers' ? provider : mode;
}

/** The model that a test goes to, and who runs it. */
export function describeTestRoute(
  kind: StudioKind,
  state: SettingsFields,
  t: TFunction,
): { model: string; provider: string } {
  // The entries are functions, so only the inference of the requested kind is resolved.
  const { model, displayProvider: id } = {
    cleanup: () => ({ model: state.cleanupModel, displayProvider: cleanupProviderOf(state) }),
    dictationAgent: () => resolveDictationAgentInference(state),
    translate: () => resolveDictationTranslationInference(state),
  }[kind]();
  const place = PLACE_NAMES[id];
  const provider = place ? t(place) : getProviderDisplayName(id);
  return { model: model || t('promptStudio.test.none'), provider };
}

interface PromptTest {
  kind: StudioKind;
  /** As it stands in the editor. It is sent, never stored. */
  template: string;
  input: string;
  agentName: string;
  state: SettingsFields;
}

/**
 * The two shapes are told apart by the presence of refusal, so a plan must never carry both.
 */
type TestPlan = { refusal: string } | { text: string; model: string; config: ReasoningConfig };

/**
 * Passes the template from the editor along, so the test does not depend on what is saved.
 */
const systemPromptOf = ({ kind, template, agentName, state }: PromptTest): string =>
  resolvePrompt(kind, state, agentName, template);

const NO_MODEL = 'promptStudio.test.noModelSelected';

/**
 * Each planner checks from the general to the particular and the first obstacle gives the reason:
 * a feature that is off is reported as off, even if it lacks a model as well. The Record type
 * makes a new kind fail to compile until it has a planner.
 */
const PLANNERS: Record<StudioKind, (test: PromptTest, t: TFunction) => TestPlan> = {
  cleanup({ state, input }, t) {
    if (!state.useCleanupModel) return { refusal: t('promptStudio.test.cleanupOff') };
    if (!state.cleanupModel) return { refusal: t(NO_MODEL) };
    if (jobRoute(state, 'dictationCleanup').lacks === 'address') {
      return {
        refusal: t('promptStudio.test.baseUrlMissing', { provider: t('promptStudio.test.customEndpoint') }),
      };
    }
    // Worded as the service words a dictation that comes without a prompt.
    const config: ReasoningConfig = {
      inferenceScope: 'dictationCleanup',
      disableThinking: state.cleanupDisableThinking,
      temperature: 0,
      requireCompleteOutput: true,
    };
    // Only the cleanup wraps its input as a transcript; the other two planners send the sample as
    // typed.
    return { text: wrapCleanupTranscript(input), model: state.cleanupModel, config };
  },
  dictationAgent({ state, input }, t) {
    if (!state.useDictationAgent) return { refusal: t('promptStudio.test.agentOff') };
    const { reachable, model, config } = resolveDictationAgentInference(state);
    return reachable ? { text: input, model, config } : { refusal: t(NO_MODEL) };
  },
  translate({ state, input }, t) {
    if (!state.useDictationTranslation) return { refusal: t('promptStudio.test.translationOff') };
    if (!state.translationTargetLanguage.trim()) return { refusal: t('promptStudio.test.noTargetLanguage') };
    const { reachable, model, config } = resolveDictationTranslationInference(state);
    if (reachable) return { text: input, model, config };
    // Only reached when the route is unreachable. A self-hosted translation with a blank address,
    // spaces included, gets the message about the endpoint; everything else is put down to a
    // missing model.
    const lacksServer = state.translationMode === 'self-hosted' && !state.translationRemoteUrl.trim();
    return { refusal: t(lacksServer ? 'notes.actions.errors.noEndpoint' : NO_MODEL) };
  },
};

/** Sends a sample the way a dictation of that kind goes. Answers the model's reply, or why there is none. */
export async function runPromptTest(test: PromptTest, t: TFunction): Promise<string> {
  const { kind, state, input, agentName } = test;
  // The log gets the length of the sample and not its words. Keep it so when adding facts.
  const facts = { kind, ...describeTestRoute(kind, state, t), inputLength: input.length, agentName };
  void logger.debug('PromptStudio test starting', facts, 'prompt-studio');
  const plan = PLANNERS[kind](test, t);
  if ('refusal' in plan) return plan.refusal;
  try {
    // Loaded on the first run and not with the settings page. Standing inside the try, a failed
    // load is reported like a failed call.
    const { reasoningService } = await import('../../../reasoning/reasoning.ts');
    // The await matters: without it a rejected call would leave this function past the catch, and
    // the caller would get an exception where it expects text.
    return await reasoningService.processText(plan.text, plan.model, agentName, {
      ...plan.config,
      systemPrompt: systemPromptOf(test),
    });
  } catch (failure) {
    const error = messageOf(failure);
    void logger.error('PromptStudio test failed', { error }, 'prompt-studio');
    const { code, provider } = failure as { code?: string; provider?: string };
    // A missing key has a message of its own that names the provider. Other failures show their
    // own text.
    if (code === 'API_KEY_MISSING') return t('promptStudio.test.keyMissing', { provider });
    return t('promptStudio.test.failed', { error });
  }
}

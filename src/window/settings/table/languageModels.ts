import { API_ENDPOINTS } from '../../../shared/config/apiEndpoints.ts';
import { INFERENCE_MODES } from '../../../shared/config/inferenceScopes.ts';
import { isText } from '../../../shared/looseJson.ts';
import { choice, flag, list, type ReadEntry, text, textMap } from './setting.ts';

/** How many the settings offer. */
export const MAX_TRANSLATION_TARGETS = 5;

const NO_THINKING = 'The provider is asked not to spend tokens on reasoning';

const cleanupMode = choice(INFERENCE_MODES, 'Where dictated text is cleaned up');
/** Chats that already ran in the cloud before they had a choice of their own keep the provider they used. */
const whenChatsUseProviders = (value: string) => (entry: ReadEntry) =>
  entry('chatAgentMode') === 'providers' ? value : '';

export const cleanupModel = {
  useCleanupModel: flag(true, 'A language model cleans up dictated text'),
  cleanupMode,
  cleanupProvider: text('openai', 'Provider of the clean-up'),
  cleanupModel: text('', 'Model of the clean-up'),
  cleanupCloudMode: text('byok', 'How the clean-up reaches the cloud'),
  cleanupCloudBaseUrl: text(API_ENDPOINTS.OPENAI_BASE, 'Address of the custom provider'),
  cleanupRemoteUrl: text('', 'Address of the self-hosted server'),
  cleanupDisableThinking: flag(true, NO_THINKING),
};

export const assistantModels = {
  useDictationAgent: flag(true, 'A dictation addressed to the assistant runs as a command'),
  dictationAgentMode: choice(INFERENCE_MODES, 'Where spoken commands run'),
  dictationAgentProvider: text('', 'Provider of spoken commands'),
  dictationAgentModel: text('', 'Model of spoken commands'),
  dictationAgentCloudMode: text('byok', 'How spoken commands reach the cloud'),
  dictationAgentCloudBaseUrl: text('', 'Address of the custom provider'),
  dictationAgentRemoteUrl: text('', 'Address of the self-hosted server'),
  dictationAgentDisableThinking: flag(true, NO_THINKING),

  voiceAgentScreenContext: flag(false, 'Spoken commands carry a picture of the screen', {
    tell: (service, on) => service.setScreenContextEnabled(on),
  }),
  useDictationAgentVisionModel: flag(false, 'Commands with a picture use a model of their own'),
  dictationAgentVisionProvider: text('', 'Provider of commands with a picture'),
  dictationAgentVisionModel: text('', 'Model of commands with a picture'),
  dictationAgentVisionCloudMode: text('byok', 'How commands with a picture reach the cloud'),
  dictationAgentVisionCloudBaseUrl: text('', 'Address of the custom provider'),
  dictationAgentVisionDisableThinking: flag(true, NO_THINKING),

  chatAgentMode: choice(INFERENCE_MODES, 'Where typed chats run'),
  chatAgentProvider: text(whenChatsUseProviders('groq'), 'Provider of typed chats'),
  chatAgentModel: text(whenChatsUseProviders('openai/gpt-oss-120b'), 'Model of typed chats'),
  chatAgentCloudMode: text('byok', 'How typed chats reach the cloud'),
  chatAgentCloudBaseUrl: text('', 'Address of the custom provider'),
  chatAgentRemoteUrl: text('', 'Address of the self-hosted server'),
  chatAgentDisableThinking: flag(true, NO_THINKING),
};

/** An empty text follows the clean-up, as long as that stays where it is. */
export const noteModels = {
  noteFormattingFollowsCleanup: flag(true, 'Notes borrow what they lack from the clean-up'),
  noteFormattingMode: choice(INFERENCE_MODES, 'Where notes are written', {
    fallback: (entry) => cleanupMode.read(entry('cleanupMode') ?? '') ?? 'local',
  }),
  noteFormattingProvider: text('', 'Provider for notes'),
  noteFormattingModel: text('', 'Model for notes'),
  noteFormattingCloudMode: text('', 'How notes reach the cloud'),
  noteFormattingCloudBaseUrl: text('', 'Address of the custom provider'),
  noteFormattingRemoteUrl: text('', 'Address of the self-hosted server'),
  noteFormattingDisableThinking: flag(true, NO_THINKING),
};

export const translationModels = {
  useDictationTranslation: flag(false, 'Dictation can be translated'),
  translationMode: choice(INFERENCE_MODES, 'Where dictation is translated'),
  translationProvider: text('', 'Provider of translations'),
  translationModel: text('', 'Model of translations'),
  translationCloudMode: text('byok', 'How translations reach the cloud'),
  translationCloudBaseUrl: text('', 'Address of the custom provider'),
  translationRemoteUrl: text('', 'Address of the self-hosted server'),
  translationDisableThinking: flag(true, NO_THINKING),
  translationSourceLanguage: text('auto', 'Language spoken in a dictation to translate'),
  translationTargetLanguage: text('', 'Language that is translated into'),
  translationTargets: list(isText, 'Languages offered as a target', {
    fallback: (entry) => [entry('translationTargetLanguage')].filter(isText).filter(Boolean),
    accept: (targets) => [...new Set(targets)].filter((target) => target.trim() && target !== 'auto'),
  }),
  reasoningModelByProvider: textMap('Model last used, by "scope:provider"'),
};

import type { RetryResult, RetrySettings, TranscriptionItem } from '../../shared/bridge/history.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { failureTextOf } from '../../shared/reasoning/replyErrors.ts';
import { hasTextContent } from '../../shared/reasoning/translationChain.ts';
import { bridge } from '../bridge/index.ts';
import { logger } from '../logger.ts';
import { recordCleanupFailure } from '../reasoning/cleanupFailureStore.ts';
import { reasoningService } from '../reasoning/reasoning.ts';
import {
  checkedCleanup,
  type ModelCall,
  resolveReasoningRoute,
} from '../recording/reasoning/reasoningRoute.ts';
import { runTranslationChain } from '../recording/reasoning/runTranslationChain.ts';
import {
  getAgentName,
  getEffectiveCleanupModel,
  getSettings,
  type SettingsFields,
} from '../settings/index.ts';
import { applyChineseScript, resolveChineseScriptTarget } from '../text/index.ts';

/** Only these go to the service: the settings hold keys too. */
const speechSettings = (settings: SettingsFields): RetrySettings => ({
  useLocalWhisper: settings.useLocalWhisper,
  localTranscriptionProvider: settings.localTranscriptionProvider,
  cloudTranscriptionMode: settings.cloudTranscriptionMode,
  cloudTranscriptionProvider: settings.cloudTranscriptionProvider,
  cloudTranscriptionModel: settings.cloudTranscriptionModel,
  cloudTranscriptionBaseUrl: settings.cloudTranscriptionBaseUrl,
  cortiEnvironment: settings.cortiEnvironment,
  cortiTenant: settings.cortiTenant,
  parakeetModel: settings.parakeetModel,
  cohereModel: settings.cohereModel,
  whisperModel: settings.whisperModel,
  preferredLanguage: settings.preferredLanguage,
  transcriptionMode: settings.transcriptionMode,
  remoteTranscriptionType: settings.remoteTranscriptionType,
  remoteTranscriptionUrl: settings.remoteTranscriptionUrl,
  remoteTranscriptionModel: settings.remoteTranscriptionModel,
});

const ask = (text: string, { model, config }: ModelCall) =>
  reasoningService.processText(text, model, getAgentName(), config);
const cleanUpBy = async (text: string, call: ModelCall) =>
  checkedCleanup(text, await ask(text, call), getSettings());
const onCleanupFailure = (error: unknown) => recordCleanupFailure(failureTextOf(error));

/** The transcript stands whatever becomes of the steps after it. */
const keeping =
  <Value>(value: Value) =>
  (error: unknown): Value => {
    logger.warn('A step after a retried transcription failed', { error: messageOf(error) }, 'transcription');
    return value;
  };

async function cleanUp(raw: string, settings: SettingsFields): Promise<string> {
  const model = getEffectiveCleanupModel();
  if (!settings.useCleanupModel || !model) return raw;
  const config = { disableThinking: settings.cleanupDisableThinking, requireCompleteOutput: true };
  const cleaned = await cleanUpBy(raw, { model, config }).catch(onCleanupFailure);
  return hasTextContent(cleaned) ? cleaned : raw;
}

async function refine({ text: raw, route_kind }: TranscriptionItem, settings: SettingsFields) {
  if (route_kind !== 'translation')
    return { text: await cleanUp(raw, settings), language: settings.preferredLanguage };
  const route = resolveReasoningRoute({
    text: raw,
    settings,
    agentName: getAgentName(),
    translationRequested: true,
  });
  const { text, translated } =
    route.kind === 'translation'
      ? await runTranslationChain(raw, route, { ask, cleanUp: cleanUpBy, logger, onCleanupFailure }).catch(
          keeping({ text: raw, translated: false }),
        )
      : { text: await cleanUp(raw, settings), translated: false };
  return {
    text,
    language:
      (translated ? settings.translationTargetLanguage : settings.translationSourceLanguage) || 'auto',
  };
}

/** Transcribes a kept recording again, and does to the text what today's settings do to a dictation. */
export async function retryHistoryTranscription(id: number): Promise<RetryResult> {
  const settings = getSettings();
  const heard = await bridge.retryTranscription(id, speechSettings(settings));
  if (!heard.success || !heard.transcription) return heard;
  const raw = heard.transcription.text;
  const { text, language } = await refine(heard.transcription, settings);
  const script = resolveChineseScriptTarget(language, settings.chineseScriptPreference, text);
  const final = await applyChineseScript(text, script).catch(keeping(text));
  if (final === raw) return heard;
  const stored = await bridge.updateTranscriptionText(id, final, raw).catch(keeping(heard));
  return stored.success && stored.transcription ? stored : heard;
}

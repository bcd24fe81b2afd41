/*
 * Transcribes a stored dictation again and writes the new text to its history row. The recording
 * is read first, then the settings are resolved to a route: a local engine, a cloud provider, or a
 * live provider that has the recording played to it. Whichever hears it gives back the same shape,
 * which the archive stores as the last step, so a failure before that leaves the row alone.
 * Failures reach the window as answers, not as rejections.
 */
import type { Environment } from '../../shared/brand.ts';
import {
  dictationAudioMembers,
  type RetryResult,
  type RetrySettings,
  type TranscriptionItem,
} from '../../shared/bridge/history.ts';
import { only } from '../../shared/bridge/member.ts';
import { codedError } from '../../shared/codedError.ts';
import { getBaseLanguageCode } from '../../shared/config/languageRegistry.ts';
import type { Logger } from '../../shared/logger.ts';
import { NOTHING_HEARD } from '../../shared/speech/nothingHeard.ts';
import {
  chosenSherpaModel,
  DEFAULT_SHERPA_MODEL,
  isSherpaLocalProvider,
} from '../../shared/speech/parakeetModelInfo.ts';
import {
  type CloudRoute,
  type ErrorRoute,
  resolveTranscriptionRoute,
} from '../../shared/speech/transcriptionRoute.ts';
import type { Hub } from '../core/hub/hub.ts';
import { toIpcFailure } from '../core/hub/ipcFailure.ts';
import type { CloudSpeech } from './cloud/createCloudSpeech.ts';
import type { LocalTranscriptionResult } from './localTranscriptionResult.ts';
import { noEngine } from './transcriptionFailure.ts';
import type { VoiceActivitySettings } from './voiceActivitySettings.ts';
import type { WhisperManager } from './whisper/whisperManager.ts';

interface Heard {
  text: string;
  /** Who transcribed it, as the history names it. */
  provider: string;
  /**
   * Null after a local transcription, which is recorded without its model.
   */
  model: string | null;
}

export interface RetryNeeds {
  audio: { getAudioBuffer(id: number): Promise<Uint8Array | null> };
  archive: { completeTranscription(id: number, heard: Heard): TranscriptionItem | null };
  whisper: Pick<WhisperManager, 'transcribeLocalWhisper'> & { serverManager: { isAvailable(): boolean } };
  /**
   * May be absent. A sherpa provider in the settings then ends in the same failure as having no
   * engine.
   */
  parakeet?: {
    transcribeLocalParakeet(
      audio: Uint8Array,
      options: { model: string; language?: string | undefined },
    ): Promise<LocalTranscriptionResult>;
  };
  cloud: Pick<CloudSpeech, 'transcribeStoredDictation' | 'hearStoredDictation'>;
  voiceActivity: Pick<VoiceActivitySettings, 'optionsFor'>;
  /** Names the local model that dictations use, for a window that hasn't chosen one. */
  environment?: Environment;
  /** A dictation that had failed is counted now. */
  rebuildCounters?(): Promise<void>;
  logger: Logger;
}

/**
 * For the outcomes that are expected here, a missing recording or a deleted row, which are
 * answered without a warning in the log.
 */
const refusal = (error: string, messageKey: string) => ({ success: false, error, messageKey });

async function transcribeHere(
  audio: Uint8Array,
  settings: RetrySettings,
  { whisper, parakeet, voiceActivity, environment = process.env }: RetryNeeds,
): Promise<Heard> {
  // Reduces pt-BR to pt. For auto it leaves undefined, so no language is forced on the engine.
  const language = getBaseLanguageCode(settings.preferredLanguage ?? 'auto') ?? undefined;
  let answer: LocalTranscriptionResult | undefined;
  if (isSherpaLocalProvider(settings.localTranscriptionProvider)) {
    // An empty name must fall through like a missing one, hence || and not ??. With parakeetModel
    // '' the environment's model is taken, and without that the default.
    const model = chosenSherpaModel(settings) || environment.PARAKEET_MODEL || DEFAULT_SHERPA_MODEL;
    answer = await parakeet?.transcribeLocalParakeet(audio, { model, language });
  } else if (whisper.serverManager.isAvailable()) {
    const activity = voiceActivity.optionsFor('noteRecording');
    const options = { model: settings.whisperModel, language, ...activity };
    answer = await whisper.transcribeLocalWhisper(audio, options);
  }
  // No answer means that no engine was asked: parakeet is absent, or Whisper's server is not
  // available. Whisper does not step in for a chosen sherpa provider.
  if (!answer) throw noEngine();
  if (!answer.success) throw codedError(answer.message, answer);
  return { text: answer.text, provider: 'local', model: null };
}

async function transcribeByProvider(
  audio: Uint8Array,
  route: ErrorRoute | CloudRoute,
  cloud: RetryNeeds['cloud'],
): Promise<Heard> {
  if (route.transport !== 'error') {
    // The provider's answer may name the model that it used; otherwise the route's model is
    // recorded.
    const { text, model = route.model } = await cloud.transcribeStoredDictation(audio, route);
    return { text, provider: route.provider, model };
  }
  // An error route is final only without live details. With them, the provider can't take a file
  // but can hear the recording as a stream.
  if (!route.live) throw codedError(route.message, route);
  return { provider: route.live.provider, ...(await cloud.hearStoredDictation(audio, route.live)) };
}

async function transcribe(audio: Uint8Array, settings: RetrySettings, needs: RetryNeeds): Promise<Heard> {
  const route = resolveTranscriptionRoute({ settings });
  if (route.transport === 'local') return transcribeHere(audio, settings, needs);
  const heard = await transcribeByProvider(audio, route, needs.cloud);
  // An answer of blanks, such as ' ', counts as nothing heard. Thrown here, it can't replace the
  // row's state with an empty text.
  if (!heard.text.trim()) throw codedError(NOTHING_HEARD.message, NOTHING_HEARD);
  return heard;
}

/** Goes by the settings as they are now, not as they were when the dictation was spoken. */
async function retryTranscription(
  id: number,
  settings: RetrySettings,
  needs: RetryNeeds,
): Promise<RetryResult> {
  const audio = await needs.audio.getAudioBuffer(id);
  if (!audio) return refusal('Audio file not found', 'hooks.audioRecording.reasons.audioMissing');
  const heard = await transcribe(audio, settings, needs);
  // The engine may have taken long, so the row can be gone by now. The archive then gives null,
  // and the new text is dropped.
  const transcription = needs.archive.completeTranscription(id, heard);
  if (!transcription) {
    return refusal('The dictation was deleted in the meantime', 'hooks.audioRecording.reasons.deleted');
  }
  // Not awaited, so the window gets its text without waiting for the counters.
  void needs.rebuildCounters?.();
  return { success: true, transcription };
}

export function registerRetryChannel(hub: Hub, needs: RetryNeeds): void {
  // The same member list also holds mergeAudioSegments, which registerRecordingChannels handles,
  // so just the one member is taken here.
  hub.handle(only(dictationAudioMembers, 'retryTranscription'), {
    retryTranscription: async (_window, id, settings) => {
      try {
        // Object() makes missing settings an empty object. The await keeps a rejection inside this
        // try; without it the catch would be skipped.
        return await retryTranscription(id, Object(settings), needs);
      } catch (error) {
        const failure = toIpcFailure(error);
        needs.logger.warn('A dictation could not be transcribed again', failure, 'audio');
        return failure;
      }
    },
  });
}

/*
 * Has a recording transcribed by a provider or by the user's own server and returns the processed
 * text. `createCloudEngine` gathers settings, route and language into one job, which passes
 * through the time limit to `hear`; that uploads it, gives it to a service behind the bridge or
 * plays it live. A text that may only echo the dictionary is asked for a second time without
 * hints. Failures travel back up to the engine, which decides whether they are final or local
 * Whisper gets the same recording.
 */
import { isAbortError } from '../../../shared/async/abortError.ts';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import { codedError } from '../../../shared/codedError.ts';
import { withNetworkCause } from '../../../shared/networkErrors.ts';
import {
  type CloudRoute,
  type ErrorRoute,
  getBatchTranscriptionModel,
  resolveByokModel,
  resolveTranscriptionRoute,
} from '../../../shared/speech/transcriptionRoute.ts';
import { computeTranscriptionTimeoutMs } from '../../../shared/speech/transcriptionTimeLimit.ts';
import { type Route, type SettingsFields, speechRoute } from '../../settings/index.ts';
import { explained } from '../../speech/speechFailures.ts';
import { transcriptionProviderApiKey } from '../../speech/transcriptionProviderApiKey.ts';
import { getBaseLanguageCode } from '../../text/index.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { DictationLanguage } from '../engine/dictationLanguage.ts';
import type { EngineCore } from '../engine/parts.ts';
import type { BatchRecording, DictationTranscriptionResult } from '../types.ts';
import { transcribeByUpload, type UploadNeeds } from './cloudUpload.ts';
import { type ProxyBridge, transcribeByService } from './proxiedProviders.ts';
import {
  type DictationFailure,
  heardNothing,
  type SpeechEngine,
  toDictationFailure,
} from './speechEngine.ts';
import { getAPIKey } from './transcriptionKey.ts';

/**
 * `language` is left out because it differs per dictation: `hear` puts the hints of the job in its
 * place for each upload.
 */
export interface CloudEngineNeeds extends Omit<UploadNeeds, 'language'> {
  bridge: ProxyBridge & Pick<Bridge, 'getSecretKeyStatus' | 'transcribeLocalWhisper'>;
  languageOf: EngineCore['languageOf'];
  reasoning: Pick<EngineCore['reasoning'], 'isReasoningAvailable'>;
  /** Plays a recording to a provider that takes none. Nobody who has just spoken wants to wait for that. */
  hearLive?: Bridge['hearRecordingLive'];
  getSettings(): SettingsFields;
}

/**
 * Settings and route are fixed at the start, so a change during the wait cannot mix two providers
 * in one transcription.
 */
interface Job {
  recording: BatchRecording;
  settings: SettingsFields;
  route: Route;
  language: DictationLanguage;
  /** The words that are sent along with the sound. */
  hints: Hints;
  /**
   * Undefined when there is no language code. The route is then asked with 'auto'.
   */
  spoken: string | undefined;
  dictation: Dictation;
}

type Hints = UploadNeeds['language'] & Pick<DictationLanguage, 'getKeyterms'>;
/**
 * Same shape as a real language but empty, so the second hearing takes the same path as the first,
 * with no words to echo.
 */
const NO_HINTS: Hints = {
  getWhisperPrompt: () => null,
  getTaughtWords: () => [],
  getKeyterms: () => [],
};

/** Whoever asks has decided against the local engines already. */
const cloudRouteOf = ({ transcriptionMode: mode, ...choices }: SettingsFields): Route =>
  speechRoute({ ...choices, transcriptionMode: mode === 'local' ? 'providers' : mode });

const bytesOf = async ({ audio }: BatchRecording) => new Uint8Array(await audio.arrayBuffer());

/** A server of the user's own that names no model is asked for the usual one. */
const getTranscriptionModel = ({ provider, model }: Route): string =>
  (provider ? getBatchTranscriptionModel(provider) : model) || resolveByokModel(provider || 'custom', model);

/**
 * The mode comes from the job's route and local Whisper is switched off, so what comes back is a
 * cloud route or an error route. The cast rests on that.
 */
const resolveBatchRoute = ({ settings, route: { mode, provider }, spoken }: Job, model: string) =>
  resolveTranscriptionRoute({
    settings: {
      ...settings,
      transcriptionMode: mode,
      useLocalWhisper: false,
      cloudTranscriptionProvider: provider,
    },
    hasProviderKey: transcriptionProviderApiKey(provider, settings) !== '',
    request: { model, effectiveLanguage: spoken ?? 'auto' },
  }) as CloudRoute | ErrorRoute;

/**
 * An error route may still name a live session that can take the recording. Without one, or
 * without `hearLive`, the error of the route is thrown with its own code, such as
 * STREAMING_ONLY_PROVIDER.
 */
async function hearAsSpoken({ recording, settings, hints }: Job, route: ErrorRoute, needs: CloudEngineNeeds) {
  if (!route.live || !needs.hearLive) throw codedError(route.message, route);
  const request = { ...route.live, keyterms: [...hints.getKeyterms(settings)] };
  const answer = await needs.hearLive({ audioBuffer: await bytesOf(recording), ...request });
  if (answer.error !== undefined) throw codedError(answer.error, answer);
  // `mayEcho` is false, so a live hearing is not repeated without hints.
  return { rawText: answer.text, mayEcho: false, source: route.live.provider };
}

async function hear(job: Job, model: string, signal: AbortSignal, needs: CloudEngineNeeds) {
  const { recording, settings, hints, spoken } = job;
  const { bridge } = needs;
  // The route comes first: it names the real trouble where the look for a key would blame OpenAI's.
  const route = resolveBatchRoute(job, model);
  if (route.transport === 'error') return hearAsSpoken(job, route, needs);
  const key = await getAPIKey(job.route, settings, bridge);
  if (route.transport === 'http-batch') {
    // A server without a provider name counts as 'custom'.
    const upload = {
      audio: recording.audio,
      endpoint: route.endpoint,
      provider: job.route.provider || 'custom',
    };
    const rawText = await transcribeByUpload(
      { ...upload, model, spoken, key, signal },
      { ...needs, language: hints },
    );
    return { rawText, mayEcho: true, source: route.provider };
  }
  const request = {
    audioBuffer: await bytesOf(recording),
    model,
    language: spoken,
    prompt: hints.getWhisperPrompt(settings),
    dictionary: hints.getKeyterms(settings),
  };
  const heard = await transcribeByService(route, request, bridge);
  // Here `transcribeByService` itself says whether the text may be an echo.
  return { ...heard, source: route.provider };
}

/** A server that takes a recording and never answers would hold up every later dictation. */
async function hearInTime(job: Job, model: string, needs: CloudEngineNeeds): ReturnType<typeof hear> {
  // An unknown length counts as zero seconds, so there is a limit in that case too.
  const limitMs = computeTranscriptionTimeoutMs(job.recording.durationSeconds ?? 0);
  const late = new AbortController();
  // Either the user's cancel or the time limit ends the upload.
  const signal = AbortSignal.any([job.dictation.signal, late.signal]);
  // `hear` resolves with an object even when the text is empty, so null can only mean that the
  // time ran out.
  const heard = await answerWithin(hear(job, model, signal, needs), limitMs, null);
  if (heard) return heard;
  // Ends the upload that is still under way; the error alone would leave it running.
  late.abort();
  throw codedError(`No answer within ${limitMs / 1000} seconds`, {
    code: 'NETWORK_ERROR',
    messageKey: 'streaming.errors.cloudUnreachable.timeout',
  });
}

async function transcribeInCloud(job: Job, needs: CloudEngineNeeds): Promise<DictationTranscriptionResult> {
  const { language, dictation } = job;
  const startedAt = performance.now();
  const model = getTranscriptionModel(job.route);
  const { audio, durationSeconds } = job.recording;
  const request = {
    provider: job.route.provider || 'self-hosted',
    model,
    blobSize: audio.size,
    blobType: audio.type,
    durationSeconds,
    language: job.spoken,
  };
  needs.logger.debug('Transcription request starting', request, 'transcription');
  const first = await hearInTime(job, model, needs);
  // Who tries his first snippet says nothing but a taught phrase. What is heard without it was said
  const mayBeEcho = first.mayEcho && language.isDictionaryEcho(first.rawText);
  // The second hearing gets a full time limit of its own, and its text counts whatever it says.
  // With 'Orvane' in the dictionary and just 'Orvane' heard, the sound is sent again with empty
  // hints.
  const { rawText, source } = mayBeEcho ? await hearInTime({ ...job, hints: NO_HINTS }, model, needs) : first;
  // Noted before the text is processed, so the decisions are kept even if that step fails.
  Object.assign(dictation.decisions, { heardBy: source, heardAgainWithoutWords: mayBeEcho });
  // Taken after a possible second hearing, whose time therefore counts as transcription. With a
  // start at 1000, this at 2200 and the end at 2500, the two durations are 1200 and 300.
  const heardAt = performance.now();
  const text = await language.processTranscription(rawText, source);
  const timings = {
    transcriptionProcessingDurationMs: Math.round(heardAt - startedAt),
    reasoningProcessingDurationMs: Math.round(performance.now() - heardAt),
  };
  // The suffix tells that reasoning was available, not that it changed the text: 'openai' becomes
  // 'openai-reasoned'.
  const label = (await needs.reasoning.isReasoningAvailable()) ? `${source}-reasoned` : source;
  return { success: true, text, rawText, source: label, model, timings };
}

/**
 * Reached only after the cloud has failed. It takes that failure along so that its code is kept if
 * local Whisper fails as well.
 */
async function transcribeHereInstead(
  { recording, settings, language, spoken }: Job,
  cloudFailure: DictationFailure,
  { bridge }: CloudEngineNeeds,
): Promise<DictationTranscriptionResult> {
  const model = settings.fallbackWhisperModel || 'base';
  const source = 'local-fallback';
  try {
    const answer = await bridge.transcribeLocalWhisper(await bytesOf(recording), {
      model,
      ...(spoken && { language: spoken }),
    });
    if (!answer.success || !answer.text) throw cloudFailure;
    const text = await language.processTranscription(answer.text, source);
    return { success: true, text, rawText: answer.text, source, model };
  } catch (error) {
    const second = toDictationFailure(error);
    // A fatal selection edit comes from processing the text, not from hearing it, so it goes on
    // unchanged instead of being reported as a failed fallback.
    if (second.selectionEditFatal) throw second;
    const message = `OpenAI API failed: ${cloudFailure.message}. Local fallback also failed: ${second.message}`;
    const first = explained(cloudFailure);
    // A cloud failure that has its own explanation for the user keeps it, and only the message
    // grows. Otherwise the general explanation is used, with both reasons as its parameters.
    if (first.messageKey) throw codedError(message, cloudFailure);
    throw codedError(message, {
      code: cloudFailure.code,
      messageKey: 'hooks.audioRecording.reasons.localFallbackFailed',
      messageParams: { first, second: explained(second) },
    });
  }
}

/** The chosen provider or the user's own server, and after its failure local Whisper, where the user allows that. */
export function createCloudEngine(needs: CloudEngineNeeds): SpeechEngine {
  const { languageOf, getSettings } = needs;
  return async function processWithOpenAIAPI(recording, dictation) {
    const settings = getSettings();
    const language = languageOf(dictation);
    // 'de-AT' becomes 'de', and an empty code becomes undefined.
    const spoken = getBaseLanguageCode(language.getEffectiveSttLanguage(settings)) || undefined;
    const job = {
      recording,
      settings,
      route: cloudRouteOf(settings),
      language,
      hints: language,
      spoken,
      dictation,
    };
    try {
      // The `await` is needed: without it a rejection would go past the catch below.
      return await transcribeInCloud(job, needs);
    } catch (error) {
      const failure = toDictationFailure(withNetworkCause(error));
      const isFinal =
        isAbortError(failure) || failure.selectionEditFatal || heardNothing(failure) || dictation.isCancelled;
      // The settings are read afresh here. In local mode this engine runs as the fallback of a
      // local one, so turning to local Whisper again would lead in a circle. Cancels, fatal
      // selection edits and recordings in which nothing was heard are final as well, since another
      // engine would not mend them.
      if (isFinal || !settings.allowLocalFallback || speechRoute(getSettings()).mode === 'local')
        throw failure;
      return transcribeHereInstead(job, failure, needs);
    }
  };
}

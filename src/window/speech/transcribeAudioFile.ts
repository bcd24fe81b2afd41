/*
 * Turns the settings for one speech job into a self-contained config, then uses that config to
 * have a file transcribed through the bridge. A local config goes straight to the local call with
 * its engine and model. Any other is first checked for a usable route, and a refused route comes
 * back as a failed result without a request. The config is taken once and passed in, so later
 * changes to the settings do not affect a transcription that already holds one.
 */
import type { FileTranscriptionOptions, UploadTranscriptionConfig } from '../../shared/bridge/audioFiles.ts';
import type { ByokFileTranscriptionResult } from '../../shared/bridge/cloudSpeech.ts';
import { getBaseLanguageCode } from '../../shared/config/languageRegistry.ts';
import { cloudFileRequestOf } from '../../shared/speech/cloudFileRequest.ts';
import {
  resolveTranscriptionRoute,
  type TranscriptionRoute,
} from '../../shared/speech/transcriptionRoute.ts';
import { bridge } from '../bridge/index.ts';
import { type SettingsFields, type SpeechModelJob, speechChoicesOf, speechRoute } from '../settings/index.ts';

/**
 * Covers both bridge calls: `diarized` comes from the cloud result, and `messageKey` carries the
 * text of a refused route.
 */
export type FileTranscription = Awaited<ReturnType<typeof bridge.transcribeAudioFile>> &
  Pick<ByokFileTranscriptionResult, 'diarized'> & { messageKey?: string };

/** All that travels with a recording or a file: no key, and nothing else of the settings. */
export function transcriptionConfigOf(
  settings: SettingsFields,
  job: SpeechModelJob,
): UploadTranscriptionConfig {
  const choices = speechChoicesOf(settings, job);
  // The local flag and the mode below both come from this one value, so they cannot disagree
  // within a config.
  const { mode } = speechRoute(choices);
  return {
    useLocalWhisper: mode === 'local',
    transcriptionMode: mode,
    localEngineId: choices.localEngineId ?? '',
    localTranscriptionProvider: choices.localTranscriptionProvider,
    whisperModel: choices.whisperModel,
    parakeetModel: choices.parakeetModel,
    cohereModel: choices.cohereModel,
    cloudTranscriptionProvider: choices.cloudTranscriptionProvider,
    cloudTranscriptionModel: choices.cloudTranscriptionModel,
    cloudTranscriptionBaseUrl: choices.cloudTranscriptionBaseUrl,
    remoteTranscriptionUrl: choices.remoteTranscriptionUrl,
    remoteTranscriptionModel: choices.remoteTranscriptionModel,
    language: getBaseLanguageCode(settings.preferredLanguage) ?? '',
    cortiEnvironment: settings.cortiEnvironment,
    cortiTenant: settings.cortiTenant,
  };
}

/** Where a file would go if it were not transcribed on this computer. */
export const resolveFileTranscriptionRoute = (config: UploadTranscriptionConfig): TranscriptionRoute =>
  resolveTranscriptionRoute({
    settings: { ...config, useLocalWhisper: false },
    request: { effectiveLanguage: config.language },
  });

/**
 * The order of the checks matters: an engine id wins over whatever provider is also set, and any
 * provider other than the two named falls back to Whisper.
 */
function localEngineOf(config: UploadTranscriptionConfig): FileTranscriptionOptions {
  const { localEngineId: engineId, localTranscriptionProvider: provider, language } = config;
  if (engineId) return { engineId, language };
  if (provider === 'nvidia') return { provider, model: config.parakeetModel };
  // An empty language is left out here, while the engine branch above passes it on even when
  // empty. The NVIDIA and Whisper branches send none.
  if (provider === 'cohere') return { provider, model: config.cohereModel, ...(language && { language }) };
  return { provider: 'whisper', model: config.whisperModel };
}

/** The service reads the file, and adds the key where one is needed. */
export async function transcribeAudioFileWithSettings(
  filePath: string,
  config: UploadTranscriptionConfig,
  diarize = false,
  { requestId, timestamps }: { requestId?: string; timestamps?: boolean } = {},
): Promise<FileTranscription> {
  // Has to come before the route is resolved, because that step forces the local flag off and
  // would treat a local config as a remote one. The request id travels only on this path, speaker
  // separation and timestamps only on the other.
  if (config.useLocalWhisper)
    return bridge.transcribeAudioFile(filePath, { ...localEngineOf(config), requestId });
  // Serves only to catch a config that leads nowhere; the request itself is built from the same
  // config further down.
  const route = resolveFileTranscriptionRoute(config);
  // Reported as a result, not thrown, so callers must look at `success` as they do for a failure
  // from the service.
  if (route.transport === 'error')
    return { success: false, error: route.message, code: route.code, messageKey: route.messageKey };
  // Both flags are left out when false or not given, so the service sees them only when they were
  // asked for.
  return bridge.transcribeAudioFileByok({
    filePath,
    ...cloudFileRequestOf(config),
    ...(diarize && { diarize }),
    ...(timestamps && { timestamps }),
  });
}

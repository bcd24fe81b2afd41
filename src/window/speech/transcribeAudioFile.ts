import type { FileTranscriptionOptions, UploadTranscriptionConfig } from '../../shared/bridge/audioFiles.ts';
import type { ByokFileTranscriptionResult } from '../../shared/bridge/cloudSpeech.ts';
import { cloudFileRequestOf } from '../../shared/speech/cloudFileRequest.ts';
import {
  resolveTranscriptionRoute,
  type TranscriptionRoute,
} from '../../shared/speech/transcriptionRoute.ts';
import { bridge } from '../bridge/index.ts';

export type FileTranscription = Awaited<ReturnType<typeof bridge.transcribeAudioFile>> &
  Pick<ByokFileTranscriptionResult, 'diarized'> & { messageKey?: string };

/** Where a file would go if it were not transcribed on this computer. */
export const resolveFileTranscriptionRoute = (config: UploadTranscriptionConfig): TranscriptionRoute =>
  resolveTranscriptionRoute({
    settings: { ...config, useLocalWhisper: false },
    request: { effectiveLanguage: config.language },
  });

function localEngineOf(config: UploadTranscriptionConfig): FileTranscriptionOptions {
  const { localEngineId: engineId, localTranscriptionProvider: provider, language } = config;
  if (engineId) return { engineId, language };
  if (provider === 'nvidia') return { provider, model: config.parakeetModel };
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
  if (config.useLocalWhisper)
    return bridge.transcribeAudioFile(filePath, { ...localEngineOf(config), requestId });
  const route = resolveFileTranscriptionRoute(config);
  if (route.transport === 'error')
    return { success: false, error: route.message, code: route.code, messageKey: route.messageKey };
  return bridge.transcribeAudioFileByok({
    filePath,
    ...cloudFileRequestOf(config),
    ...(diarize && { diarize }),
    ...(timestamps && { timestamps }),
  });
}

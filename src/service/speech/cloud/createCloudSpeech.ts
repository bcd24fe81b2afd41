/*
 * Connects cloud speech recognition to the hub's window channels and to callers inside the
 * service. Calling createCloudSpeech registers the batch handlers and the streaming channels at
 * once, and returns functions for files, recorded pieces, meeting streams and realtime tokens.
 * They share one needs object, to which openSocket is added. The batch and realtime modules are
 * imported inside the calls, and the module cache serves later ones.
 */
import {
  type ByokFileTranscriptionOptions,
  batchTranscriptionMembers,
  type CloudRecordingRequest,
} from '../../../shared/bridge/cloudSpeech.ts';
import type { ProxiedProvider } from '../../../shared/config/modelRegistry/transcriptionProviders.ts';
import type { Logger } from '../../../shared/logger.ts';
import { withNetworkCause } from '../../../shared/networkErrors.ts';
import type { AudioPaths } from '../../core/hub/audioPaths.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { serializeIpcError } from '../../core/hub/ipcFailure.ts';
import { openSocket } from '../../core/network/openSocket.ts';
import type { Providers } from '../../providers/createProviders.ts';
import type { TokenTarget } from './streaming/realtimeProviders.ts';
import { registerStreamingChannels, type StreamingChannelNeeds } from './streaming/streamingChannels.ts';
import type { StreamingClient } from './streaming/streamingClient.ts';

export interface CloudSpeechNeeds extends Pick<StreamingChannelNeeds, 'previews'> {
  hub: Hub;
  providers: Providers;
  audioPaths: Pick<AudioPaths, 'resolveAllowedAudioPath'>;
  logger: Logger;
}

export type CloudSpeech = ReturnType<typeof createCloudSpeech>;

const recordings = () => import('./batch/transcribeRecording.ts');
const realtime = () => import('./streaming/realtimeProviders.ts');
/**
 * Rejects again after withNetworkCause, so it can stand directly in a catch. In the window
 * handlers it sits inside serializeIpcError and so runs before the error is serialized.
 */
const explain = (failure: unknown) => Promise.reject(withNetworkCause(failure));

/** Speech recognition by providers and by the user's own servers. None of it is loaded before it is used. */
export function createCloudSpeech({ hub, previews, ...given }: CloudSpeechNeeds) {
  const needs = { ...given, openSocket };

  // Needs no explain, because the batch function turns its failures into a result; a failed import
  // still rejects.
  const transcribeFile = async (request: ByokFileTranscriptionOptions, signal?: AbortSignal) =>
    (await import('./batch/transcribeFile.ts')).transcribeFile(request, { ...needs, signal });
  // The provider is fixed when the handler is made and is not taken from what the window sends.
  const dictationBy = (provider: ProxiedProvider) =>
    serializeIpcError(async (_window: unknown, recording: { audioBuffer: Uint8Array }) =>
      (await recordings()).transcribeDictation(provider, recording, needs).catch(explain),
    );
  hub.handle(batchTranscriptionMembers, {
    proxyXaiTranscription: dictationBy('xai'),
    proxyMistralTranscription: dictationBy('mistral'),
    proxyGeminiTranscription: dictationBy('gemini'),
    proxyCortiTranscription: dictationBy('corti'),
    proxyTinfoilTranscription: dictationBy('tinfoil'),
    hearRecordingLive: serializeIpcError(async (_window: unknown, { audioBuffer, ...route }) =>
      (await import('./streaming/hearRecording.ts')).hearRecording(audioBuffer, route, needs).catch(explain),
    ),
    // Passes no signal, so a file sent from a window cannot be aborted through one.
    transcribeAudioFileByok: (_window, request) => transcribeFile(request),
  });
  const stop = registerStreamingChannels(hub, {
    previews,
    loadStream: async () => new (await import('./streaming/dictationStream.ts')).DictationStream(needs),
  });

  return {
    stop,
    transcribeFile,
    /** Fails with the provider's refusal. */
    transcribePiece: async (wav: Uint8Array, request: CloudRecordingRequest, signal: AbortSignal) =>
      (await import('./batch/transcribeFile.ts'))
        .transcribePiece(wav, request, { ...needs, signal })
        .catch(explain),
    /** A new one for one source of a meeting, never shared with dictation. */
    async createStreamingClient(provider: string): Promise<StreamingClient> {
      // A provider without a separate meetingClient uses its ordinary client factory here.
      const { client, meetingClient = client } = (await realtime()).realtimeProvider(provider);
      return meetingClient(needs);
    },
    fetchRealtimeTokens: async (provider: string, streams: number, target: TokenTarget = {}) =>
      (await realtime()).fetchRealtimeTokens(provider, streams, target, needs),
  };
}

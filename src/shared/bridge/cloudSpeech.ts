import type { ErrorDetails } from '../codedError.ts';
import type { IpcResult } from '../ipcResult.ts';
import type { LiveRoute } from '../speech/transcriptionRoute.ts';
import { prefixed, push, request, send } from './member.ts';
import type { DictationRealtimeSessionOptions } from './speechSettings.ts';

/** A failure is answered, never thrown, so that its code and translation key arrive. The window raises it again. */
export type ProxyTranscriptionResult =
  { text: string; model?: string; error?: undefined } | ({ error: string; text?: undefined } & ErrorDetails);

interface Recording {
  audioBuffer: Uint8Array;
  language?: string;
}

export interface ProviderConnectionSettings {
  scope: 'transcription' | 'reasoning';
  provider: string;
  apiKey?: string;
  baseUrl?: string;
  model?: string;
  clientId?: string;
  clientSecret?: string;
  environment?: string;
  tenant?: string;
}

export interface ProviderConnectionResult {
  success: boolean;
  error?: string;
  errorCode?: string;
  /** Of the provider's answer, when there was one. */
  status?: number;
  /** Of a server of the user's own: the address under which it answered, which requests must use too. */
  baseUrl?: string;
}

/** Where a recording is transcribed, without any key. */
export interface CloudRecordingRequest {
  baseUrl: string;
  model: string;
  diarize?: boolean;
  timestamps?: boolean;
  provider?: string;
  language?: string;
  environment?: string;
  tenant?: string;
  transcriptionMode?: string;
  remoteTranscriptionUrl?: string;
  remoteTranscriptionModel?: string;
}

export interface ByokFileTranscriptionOptions extends CloudRecordingRequest {
  filePath: string;
}

export interface ByokFileTranscriptionResult extends IpcResult {
  text?: string;
  diarized?: boolean;
  segments?: Array<{ text: string; start: number; end: number; speaker?: string }>;
}

/** The service adds the stored key and sends the recording on. */
export const batchTranscriptionMembers = {
  proxyXaiTranscription: request<(data: Recording & { keyterms?: string[] }) => ProxyTranscriptionResult>(),
  proxyMistralTranscription:
    request<(data: Recording & { model?: string; contextBias?: string[] }) => ProxyTranscriptionResult>(),
  proxyGeminiTranscription:
    request<(data: Recording & { model?: string; keyterms?: string[] }) => ProxyTranscriptionResult>(),
  proxyCortiTranscription:
    request<
      (
        data: Recording & { language: string; environment: string; tenant: string },
      ) => ProxyTranscriptionResult
    >(),
  proxyTinfoilTranscription: request<(data: Recording & { prompt?: string }) => ProxyTranscriptionResult>(),
  /** Plays the recording to a provider that only hears live, as fast as it was spoken. */
  hearRecordingLive: request<(data: Recording & LiveRoute) => ProxyTranscriptionResult>(),
  transcribeAudioFileByok: request<(options: ByokFileTranscriptionOptions) => ByokFileTranscriptionResult>(),
};

export const providerTestMembers = {
  /** The one request that carries a key: the user has just typed it. */
  testProviderConnection: request<(settings: ProviderConnectionSettings) => ProviderConnectionResult>(),
};

interface StreamingAnswer extends IpcResult {
  /** With the code "NETWORK_ERROR": what the network said. */
  networkCode?: string;
}
export interface StreamingWarmup extends StreamingAnswer {
  alreadyWarm?: boolean;
}
export interface StreamingStart extends StreamingAnswer {
  usedWarmConnection?: boolean;
}
/** `discard`: the user has cancelled, so nobody waits for the last words. */
type StopStreaming = (discard?: boolean) => StreamingStop;

export interface StreamingStop extends IpcResult {
  text?: string;
  /** Where the service chose it. */
  model?: string;
  audioBytesSent?: number;
  /** The provider has not said that this is all: words that were spoken may be missing. */
  incomplete?: boolean;
}
export interface StreamingStatus {
  isConnected: boolean;
  isConnecting: boolean;
  sessionId: string | null;
  hasWarmConnection: boolean;
  hasValidToken: boolean;
}
export interface StreamingSessionEnd {
  audioDuration?: number;
  text?: string;
}
export interface StreamingOptions extends Partial<DictationRealtimeSessionOptions> {
  /** A session that was opened ahead is not to be used. */
  forceNew?: boolean;
}

/** Audio frames are mono 16-bit samples. */
const streamingCalls = {
  Warmup: request<(options?: StreamingOptions) => StreamingWarmup>(),
  Start: request<(options?: StreamingOptions) => StreamingStart>(),
  Send: send<[audio: Uint8Array]>(),
  Stop: request<StopStreaming>(),
  Status: request<() => StreamingStatus>(),
};
/** Closes the current utterance now. */
const endOfUtterance = send();
const streamingPushes = {
  PartialTranscript: push<string>(),
  FinalTranscript: push<string>(),
  Error: push<string, [details: ErrorDetails]>(),
  SessionEnd: push<StreamingSessionEnd>(),
};

export const assemblyAiMembers = {
  ...prefixed('assemblyAiStreaming', { ...streamingCalls, ForceEndpoint: endOfUtterance }),
  ...prefixed('onAssemblyAi', streamingPushes),
};
export const deepgramMembers = {
  ...prefixed('deepgramStreaming', { ...streamingCalls, Finalize: endOfUtterance }),
  ...prefixed('onDeepgram', streamingPushes),
};
export const geminiMembers = {
  ...prefixed('geminiStreaming', { ...streamingCalls, Finalize: endOfUtterance }),
  ...prefixed('onGemini', streamingPushes),
};
export const cortiMembers = {
  ...prefixed('cortiStreaming', { ...streamingCalls, Finalize: endOfUtterance }),
  ...prefixed('onCorti', streamingPushes),
};

/** One streamed dictation over whichever provider its options name. */
export const dictationRealtimeMembers = {
  dictationRealtimeWarmup: request<(options: StreamingOptions) => StreamingWarmup>(),
  dictationRealtimeStart: request<(options: StreamingOptions) => StreamingStart>(),
  dictationRealtimeSend: send<[audio: Uint8Array]>(),
  dictationRealtimeStop: request<StopStreaming>(),
  onDictationRealtimePartial: push<string>(),
  onDictationRealtimeFinal: push<string>(),
  onDictationRealtimeError: push<string, [details: ErrorDetails]>(),
  onDictationRealtimeSessionEnd: push<StreamingSessionEnd>(),
};

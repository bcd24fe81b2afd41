/** How dictated Chinese is written. */
export type ChineseScriptPreference = 'simplified' | 'traditional' | 'as-transcribed';

/** The family of local engines that transcribes. */
export type LocalTranscriptionProvider = 'whisper' | 'nvidia' | 'cohere';

export type RealtimeProvider =
  | 'openai-realtime'
  | 'assemblyai-realtime'
  | 'deepgram-realtime'
  | 'gemini-realtime'
  | 'corti-realtime'
  | 'tinfoil-realtime';

/** What every streamed dictation takes, when it warms up and when it starts. */
export interface DictationRealtimeSessionOptions {
  provider: RealtimeProvider | 'assemblyai' | 'deepgram' | 'gemini' | 'corti';
  model?: string;
  mode?: 'byok';
  /** Absent: the provider finds out. */
  language?: string;
  sampleRate?: number;
  /** Words to favour. */
  keyterms?: string[];
  environment?: string;
  tenant?: string;
  /** Shows the partial text in the live preview. */
  preview?: boolean;
}

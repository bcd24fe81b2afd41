import type { LiveSpeechProviderId } from '../config/modelRegistry/transcriptionProviders.ts';

/** How dictated Chinese is written. */
export type ChineseScriptPreference = 'simplified' | 'traditional' | 'as-transcribed';

/** The family of local engines that transcribes. */
export type LocalTranscriptionProvider = 'whisper' | 'nvidia' | 'cohere';

export type RealtimeProviderId = `${LiveSpeechProviderId}-realtime`;

/** What every streamed dictation takes, when it warms up and when it starts. */
export interface DictationRealtimeSessionOptions {
  provider: RealtimeProviderId | LiveSpeechProviderId;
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

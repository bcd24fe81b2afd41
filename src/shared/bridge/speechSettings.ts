/** An OpenAI-compatible server, or a whisper server on the local network. */
export type SelfHostedType = 'openai-compatible' | 'lan';

/** How dictated Chinese is written. */
export type ChineseScriptPreference = 'simplified' | 'traditional' | 'as-transcribed';

/** The family of local engines that transcribes. */
export type LocalTranscriptionProvider = 'whisper' | 'nvidia' | 'cohere';

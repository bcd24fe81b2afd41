/** The providers that hear a meeting while it runs. The service names each with "-realtime" after it. */
export const MEETING_STREAMING_PROVIDER_IDS = [
  'openai',
  'assemblyai',
  'deepgram',
  'corti',
  'tinfoil',
] as const;

type MeetingStreamingProvider = (typeof MEETING_STREAMING_PROVIDER_IDS)[number];

/** All others take recordings, and are handed the meeting in pieces. */
export const hearsMeetingsLive = (provider: string): provider is MeetingStreamingProvider =>
  MEETING_STREAMING_PROVIDER_IDS.some((id) => id === provider);

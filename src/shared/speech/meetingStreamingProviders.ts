/** Cloud providers that can hear a meeting while it goes on. */
export const MEETING_STREAMING_PROVIDER_IDS: ReadonlySet<string> = new Set([
  'openai',
  'assemblyai',
  'deepgram',
  'corti',
  'tinfoil',
]);

/** They hear speech while it is spoken and take no finished recordings. */
export const STREAMING_ONLY_PROVIDERS: ReadonlySet<string> = new Set(['deepgram', 'assemblyai']);

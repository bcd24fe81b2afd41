/** The user's own speech server does the transcribing. It takes no key. */
export const isSelfHostedTranscription = (settings: {
  readonly transcriptionMode: string;
  readonly remoteTranscriptionUrl: string;
}): boolean => settings.transcriptionMode === 'self-hosted' && settings.remoteTranscriptionUrl.trim() !== '';

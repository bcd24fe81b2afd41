interface SelfHostedSettings {
  readonly transcriptionMode?: string | undefined;
  readonly remoteTranscriptionUrl?: string | undefined;
  readonly remoteTranscriptionModel?: string | undefined;
}

/** The user's own speech server does the transcribing. It takes no key. */
export const isSelfHostedTranscription = (settings: SelfHostedSettings): boolean =>
  settings.transcriptionMode?.trim() === 'self-hosted' && Boolean(settings.remoteTranscriptionUrl?.trim());

export const resolveSelfHostedTranscriptionModel = (settings: SelfHostedSettings): string | null =>
  (isSelfHostedTranscription(settings) && settings.remoteTranscriptionModel?.trim()) || null;

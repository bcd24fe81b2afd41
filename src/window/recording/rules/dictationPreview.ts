export const buildLiveTranscriptionPreview = (committed = '', partial = ''): string =>
  [committed.trim(), partial.trim()].filter(Boolean).join(' ');

/** A command to the assistant shows its answer in the assistant's panel, never in the dictation preview. */
export const shouldDisplayDictationPreview = (
  previewEnabled: boolean,
  voiceAgentRequested: boolean,
): boolean => previewEnabled && !voiceAgentRequested;

/** Whether the chosen way of transcribing has any text to show before the recording ends. */
export const supportsLiveTranscriptionPreview = (
  mode: 'local' | 'providers' | 'self-hosted',
  cloudModelStreams = false,
): boolean => mode === 'local' || (mode === 'providers' && cloudModelStreams);

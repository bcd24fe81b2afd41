/** Whether the pill takes clicks, and whether its cancel control shows. */
export function resolveVoicePillInteraction(facts: {
  assistantMounted: boolean;
  liveTranscriptMounted: boolean;
  isRecording: boolean;
  isProcessing: boolean;
  isHovered?: boolean;
}): { pillInteractive: boolean; cancelVisible: boolean } {
  const { assistantMounted, liveTranscriptMounted, isRecording, isProcessing, isHovered = false } = facts;
  if (assistantMounted) return { pillInteractive: false, cancelVisible: false };
  return {
    pillInteractive: !liveTranscriptMounted || isRecording,
    cancelVisible: (isRecording || isProcessing) && (liveTranscriptMounted || isHovered),
  };
}

/** Only for a plain dictation that still runs, and whose transcript the user closed by hand. */
export function shouldOfferLiveTranscriptReopen(facts: {
  manuallyCollapsed: boolean;
  isRecording: boolean;
  isProcessing: boolean;
  isAssistantVoice: boolean;
}): boolean {
  const { manuallyCollapsed, isRecording, isProcessing, isAssistantVoice } = facts;
  return manuallyCollapsed && !isAssistantVoice && (isRecording || isProcessing);
}

/** Whether a click or a key press on the pill starts or stops a dictation. */
export function shouldActivateVoicePill(facts: {
  hasDragged: boolean;
  liveTranscriptMounted: boolean;
  isAgentThinking: boolean;
}): boolean {
  const { hasDragged, liveTranscriptMounted, isAgentThinking } = facts;
  return (!hasDragged || liveTranscriptMounted) && !isAgentThinking;
}

export const isVoicePillActivationKey = (key: string): boolean => key === 'Enter' || key === ' ';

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

/** The same for the agent pill, which asks the service as well. */
export function resolveCompanionPillInteractive(facts: {
  mainProcessInteractive: boolean;
  surfaceInteractive: boolean;
  isProcessing: boolean;
  canReopenLiveTranscript: boolean;
}): boolean {
  const { mainProcessInteractive, surfaceInteractive, isProcessing, canReopenLiveTranscript } = facts;
  return mainProcessInteractive && surfaceInteractive && (!isProcessing || canReopenLiveTranscript);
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
  isProcessing: boolean;
  isAgentThinking: boolean;
}): boolean {
  const { hasDragged, liveTranscriptMounted, isProcessing, isAgentThinking } = facts;
  return (!hasDragged || liveTranscriptMounted) && !isProcessing && !isAgentThinking;
}

export const isVoicePillActivationKey = (key: string): boolean => key === 'Enter' || key === ' ';

/**
 * Reduces the facts of recording, processing and the assistant to what the pill shows, in two pure
 * functions without shared state.
 */
interface VoiceActivityPresentation {
  activeState: 'recording' | 'thinking' | null;
  compactPill: boolean;
  isAgentThinking: boolean;
}

export function resolveVoiceActivityPresentation(facts: {
  isRecording: boolean;
  isProcessing: boolean;
  isAssistantVoice: boolean;
  assistantThinking: boolean;
}): VoiceActivityPresentation {
  const { isRecording, isProcessing, isAssistantVoice, assistantThinking } = facts;
  // Recording wins over thinking, even when the assistant is still busy with an earlier request.
  if (isRecording) return { activeState: 'recording', compactPill: true, isAgentThinking: false };
  // A plain dictation being processed gives 'thinking' too, but with isAgentThinking false.
  const isAgentThinking = assistantThinking || (isAssistantVoice && isProcessing);
  const activeState = isAgentThinking || isProcessing ? 'thinking' : null;
  return { activeState, compactPill: false, isAgentThinking };
}

/** A finished command does not brand the plain dictation that follows it. */
export function resolveAgentModeActive(facts: {
  isAssistantVoice: boolean;
  isRecording: boolean;
  isProcessing: boolean;
  assistantPanelMounted: boolean;
}): boolean {
  const { isAssistantVoice, isRecording, isProcessing, assistantPanelMounted } = facts;
  return assistantPanelMounted || (isAssistantVoice && (isRecording || isProcessing));
}

/** The assistant's final actions take the pill's place, unless the closing panel leaves a dictation behind. */
export function shouldSuppressPillForAssistantActions(facts: {
  assistantOpen: boolean;
  footerPillVisible: boolean;
  assistantClosing: boolean;
  hasLiveActivity: boolean;
}): boolean {
  const { assistantOpen, footerPillVisible, assistantClosing, hasLiveActivity } = facts;
  return assistantOpen && !footerPillVisible && !(assistantClosing && hasLiveActivity);
}

/** Whether the pill is out of sight. The masks over a changing window hold even while a dictation runs. */
export function resolvePillVisualSuppression(facts: {
  dictationErrorSuppressed: boolean;
  assistantActionsSuppressed: boolean;
  assistantClosing: boolean;
  panelReturnResizeActive: boolean;
  hasLiveActivity: boolean;
}): boolean {
  const { assistantClosing, hasLiveActivity } = facts;
  return (
    facts.dictationErrorSuppressed ||
    facts.assistantActionsSuppressed ||
    facts.panelReturnResizeActive ||
    (assistantClosing && !hasLiveActivity)
  );
}

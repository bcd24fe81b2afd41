export const TRAY_REFUSAL_KEYS = { busy: 'app.commandMenu.busyRecording' } as const;

type TrayActionDecision =
  | { action: 'run' }
  | { action: 'refuse'; messageKey: (typeof TRAY_REFUSAL_KEYS)[keyof typeof TRAY_REFUSAL_KEYS] };

/** The tray always offers the assistant; only the pill knows whether it has room for it. */
export const resolveTrayAssistantAction = (pill: {
  isRecording: boolean;
  liveTranscriptMounted: boolean;
}): TrayActionDecision =>
  pill.isRecording || pill.liveTranscriptMounted
    ? { action: 'refuse', messageKey: TRAY_REFUSAL_KEYS.busy }
    : { action: 'run' };

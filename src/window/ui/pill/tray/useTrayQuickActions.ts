/*
 * Answers the tray's request for the assistant: it closes the command menu, asks the policy
 * whether the pill has room, then opens the panel or refuses with a message key.
 */
import { useEffect, useRef } from 'react';
import { bridge } from '../../../bridge/index.ts';
import { resolveTrayAssistantAction } from './trayActionPolicy.ts';

interface TrayQuickActions {
  isRecording: boolean;
  liveTranscriptMounted: boolean;
  closeCommandMenu(): void;
  openAssistantPanel(): void;
  refuse(messageKey: string): void;
}

/** Does in the pill what the user has chosen from the tray. */
export function useTrayQuickActions(options: TrayQuickActions): void {
  const latest = useRef(options);
  // Refreshed on each render, so the handler subscribed once at mount still sees the current state
  // and callbacks.
  latest.current = options;
  useEffect(
    () =>
      bridge.onOpenAssistantPanel(() => {
        const { closeCommandMenu, openAssistantPanel, refuse } = latest.current;
        closeCommandMenu();
        const decision = resolveTrayAssistantAction(latest.current);
        if (decision.action === 'refuse') refuse(decision.messageKey);
        else openAssistantPanel();
      }),
    [],
  );
}

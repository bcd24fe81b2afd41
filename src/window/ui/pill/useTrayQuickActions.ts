import { useEffect, useRef } from 'react';
import { bridge } from '../../bridge/index.ts';

interface TrayQuickActions {
  isRecording: boolean;
  liveTranscriptMounted: boolean;
  closeCommandMenu(): void;
  openAssistantPanel(): void;
  refuse(messageKey: string): void;
}

/** The tray always offers the assistant; only the pill knows whether it has room for it. */
export function useTrayQuickActions(options: TrayQuickActions): void {
  const latest = useRef(options);
  latest.current = options;
  useEffect(
    () =>
      bridge.onOpenAssistantPanel(() => {
        const { isRecording, liveTranscriptMounted, closeCommandMenu, openAssistantPanel, refuse } =
          latest.current;
        closeCommandMenu();
        if (isRecording || liveTranscriptMounted) refuse('app.commandMenu.busyRecording');
        else openAssistantPanel();
      }),
    [],
  );
}

import { useEffect, useRef } from 'react';
import { bridge } from '../../../bridge/index.ts';
import type { AudioRecording } from '../../../recording/session/useAudioRecording.ts';
import type { AssistantPanel } from '../assistant/useAssistantPanel.ts';

interface CancelKeyOptions {
  session: Pick<
    AudioRecording,
    | 'isRecording'
    | 'isPreparing'
    | 'isProcessing'
    | 'isAssistantVoice'
    | 'isObeying'
    | 'cancelRecording'
    | 'cancelProcessing'
  >;
  assistant: Pick<AssistantPanel, 'mounted' | 'thinksUnseen' | 'lifecycle'>;
  menuOpen: boolean;
  closeMenu(): void;
}

/** What Escape ends in every program: what is being spoken, else a command whose answer nobody sees yet. */
function cancelAnywhere({ session, assistant }: CancelKeyOptions): (() => unknown) | null {
  if (session.isRecording || session.isPreparing) return session.cancelRecording;
  if (session.isObeying || (session.isProcessing && session.isAssistantVoice))
    return session.cancelProcessing;
  return assistant.thinksUnseen ? assistant.lifecycle.handleEscape : null;
}

/** Everything that ends a dictation from outside the pill: Escape here and in other programs, and the agent pill. */
export function useCancelKeys(options: CancelKeyOptions): void {
  const latest = useRef(options);
  latest.current = options;

  const takesEscape = cancelAnywhere(options) !== null;
  useEffect(() => {
    // At first too: the page before this one may have ended in the middle of a recording
    const asked = takesEscape ? bridge.registerCancelHotkey('Escape') : bridge.unregisterCancelHotkey();
    asked.catch(() => undefined);
  }, [takesEscape]);

  useEffect(() => {
    const cancelDictation = (): boolean => {
      const { session } = latest.current;
      if (session.isRecording || session.isPreparing) session.cancelRecording();
      else if (session.isProcessing) session.cancelProcessing();
      else return false;
      return true;
    };
    const onKeyDown = ({ key }: KeyboardEvent) => {
      const { assistant, menuOpen, closeMenu } = latest.current;
      if (key !== 'Escape' || assistant.mounted) return;
      if (menuOpen) closeMenu();
      else if (!cancelDictation()) void bridge.hideWindow();
    };
    document.addEventListener('keydown', onKeyDown);
    const obeyCancelKey = () => {
      const cancel = cancelAnywhere(latest.current);
      if (cancel) cancel();
      // It was pressed while it was still the recording's: GNOME tells of it later than of the dictation key
      else latest.current.session.cancelProcessing('last');
    };
    const unsubscribes = [
      bridge.onCancelHotkeyPressed(obeyCancelKey),
      bridge.onCancelDictation(() => void cancelDictation()),
    ];
    return () => {
      document.removeEventListener('keydown', onKeyDown);
      for (const unsubscribe of unsubscribes) unsubscribe();
    };
  }, []);
}

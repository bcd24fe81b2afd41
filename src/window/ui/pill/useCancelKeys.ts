import { useEffect, useRef } from 'react';
import { bridge } from '../../bridge/index.ts';
import type { AudioRecording } from '../../recording/session/useAudioRecording.ts';

interface CancelKeyOptions {
  session: AudioRecording;
  /** The assistant's panel has keys of its own. */
  assistantMounted: boolean;
  menuOpen: boolean;
  closeMenu(): void;
}

/** Everything that ends a dictation from outside the pill: Escape here and in other programs, and the agent pill. */
export function useCancelKeys(options: CancelKeyOptions): void {
  const latest = useRef(options);
  latest.current = options;

  useEffect(() => {
    const cancelDictation = (): boolean => {
      const { session } = latest.current;
      if (session.isRecording || session.isPreparing) void session.cancelRecording();
      else if (session.isProcessing) session.cancelProcessing();
      else return false;
      return true;
    };
    const onKeyDown = ({ key }: KeyboardEvent) => {
      const { assistantMounted, menuOpen, closeMenu } = latest.current;
      if (key !== 'Escape' || assistantMounted) return;
      if (menuOpen) closeMenu();
      else if (!cancelDictation()) void bridge.hideWindow();
    };
    document.addEventListener('keydown', onKeyDown);
    const unsubscribes = [
      bridge.onCancelHotkeyPressed(() => {
        const { session } = latest.current;
        if (session.isRecording) void session.cancelRecording();
      }),
      bridge.onCancelDictation(() => void cancelDictation()),
    ];
    return () => {
      document.removeEventListener('keydown', onKeyDown);
      for (const unsubscribe of unsubscribes) unsubscribe();
    };
  }, []);
}

import { useCallback, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { ToastActionButton } from './ToastActionButton.tsx';
import { useToast } from './ToastProvider.tsx';
import type { ToastOptions } from './toast.ts';

const UNDO_MS = 8000;

interface MoreOfUndo extends Pick<ToastOptions, 'description'> {
  /** Called once it can no longer be taken back, or has been. */
  onSettled?: (() => void) | undefined;
}

/**
 * Says what was done and offers to take it back. Each such toast takes the place of its caller's last one.
 * Answers how to withdraw the offer.
 */
export function useUndoToast(): (title: string, undo: () => unknown, more?: MoreOfUndo) => () => void {
  const { t } = useTranslation();
  const { toast, dismiss } = useToast();
  const shown = useRef<string>(undefined);
  return useCallback(
    (title, undo, { onSettled, ...more } = {}) => {
      if (shown.current) dismiss(shown.current);
      let isUndone = false;
      let undone: unknown;
      const takeBack = () => {
        dismiss(id);
        // The button stays for a moment while the toast leaves
        if (!isUndone) undone = undo();
        isUndone = true;
      };
      const action = <ToastActionButton onClick={takeBack}>{t('notes.spaces.undo')}</ToastActionButton>;
      const onGone = () => void Promise.resolve(undone).finally(onSettled);
      const id = toast({ ...more, title, duration: UNDO_MS, action, undo: takeBack, onGone });
      shown.current = id;
      return () => dismiss(id);
    },
    [t, toast, dismiss],
  );
}

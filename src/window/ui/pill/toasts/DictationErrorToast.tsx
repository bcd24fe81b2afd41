import { useCallback, useEffect, useRef, useState } from 'react';
import { bridge } from '../../../bridge/index.ts';
import type { ToastViewProps } from '../../kit/toasts/StandardToast.tsx';
import { waitForPageBounds } from '../sizing/pageBounds.ts';
import { DictationErrorCard } from './DictationErrorCard.tsx';

/** A busy machine lets a window grow that late. If it never does, the error shows in the window as it is. */
const REVEAL_UNMEASURED_MS = 3000;

/** Fits the window to the error card before the card shows. */
export function DictationErrorToast({ toast, dismiss }: ToastViewProps) {
  const [ready, setReady] = useState(false);
  const unmeasured = useRef<ReturnType<typeof setTimeout>>(undefined);
  const reveal = useCallback(() => void requestAnimationFrame(() => setReady(true)), []);
  useEffect(() => {
    unmeasured.current = setTimeout(reveal, REVEAL_UNMEASURED_MS);
    return () => clearTimeout(unmeasured.current);
  }, [reveal]);
  const fitWindow = useCallback(
    (height: number) => {
      clearTimeout(unmeasured.current);
      bridge
        .resizeDictationErrorWindowToContent(height)
        .then(({ bounds }) => bounds && waitForPageBounds(bounds))
        .then(reveal, reveal);
    },
    [reveal],
  );
  return (
    <DictationErrorCard
      title={toast.title}
      description={toast.description}
      actions={toast.actions}
      progressMs={toast.isExiting ? 0 : toast.duration}
      ready={ready}
      onHeightChange={fitWindow}
      onAction={(action) => {
        // It still stands for a moment while it leaves, and some people double-click every button
        if (toast.isExiting) return;
        if (action.dismissOnClick !== false) dismiss();
        action.onClick();
      }}
    />
  );
}

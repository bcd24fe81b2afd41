import { useCallback, useEffect, useRef, useState } from 'react';
import { bridge } from '../../bridge/index.ts';

const CONFIRMATION_MS = 1800;

/** The service reaches the clipboard on every desktop; the page does in its place when that fails. */
async function copyText(text: string): Promise<boolean> {
  if (!text.trim()) return false;
  const { success } = await bridge.writeClipboard(text).catch(() => ({ success: false }));
  if (success) return true;
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  );
}

/** Copies a text and says so for a moment, unless another text takes its place meanwhile. */
export function useCopyFeedback(text: string, { resetMs = CONFIRMATION_MS } = {}) {
  const [confirmed, setConfirmed] = useState<string | null>(null);
  const [shown, setShown] = useState(text);
  const reset = useRef<ReturnType<typeof setTimeout>>(undefined);
  if (text !== shown) {
    setShown(text);
    if (text !== confirmed) setConfirmed(null);
  }

  /** The copied text may also be one that is about to be shown. */
  const confirmCopied = useCallback(
    (copied: string, duration = resetMs) => {
      setConfirmed(copied);
      clearTimeout(reset.current);
      reset.current = setTimeout(setConfirmed, duration, null);
    },
    [resetMs],
  );
  useEffect(() => () => clearTimeout(reset.current), []);

  const copy = useCallback(async () => {
    if (await copyText(text.trim())) confirmCopied(text);
    else setConfirmed(null);
  }, [text, confirmCopied]);

  return { copied: confirmed !== null, copy, copyText, confirmCopied };
}

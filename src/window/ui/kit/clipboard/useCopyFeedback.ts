import { useCallback, useEffect, useRef, useState } from 'react';
import { copyText } from '../../../copyText.ts';

const CONFIRMATION_MS = 1800;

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

import { type Ref, useCallback, useEffect, useRef } from 'react';

/** Whatever the kit opens beside a control: a menu, a select list, a popover. */
const POPPER = '[data-radix-popper-content-wrapper]';
const OPEN_DIALOG = '.kit-dialog[data-state="open"]';
const NOTICES = '.toasts';

/** Says whether something stands above a dialog, so that a press outside is meant for that. */
export function isOutsideDismissBlocked(content: HTMLElement | null): boolean {
  if (!content) return false;
  if (content.style.pointerEvents === 'none' || document.querySelector(POPPER)) return true;
  const dialogs = document.querySelectorAll(OPEN_DIALOG);
  return dialogs.length > 0 && dialogs[dialogs.length - 1] !== content;
}

/** What a dialog gets to know when something happens outside of it. */
type OutsideInteraction = CustomEvent<{ originalEvent: Event }>;

/**
 * Keeps a dialog open when a press outside was meant for a layer above it. That is decided at the press:
 * by the time the dialog hears of it, the layer above may have closed.
 */
export function useNestedDialogGuard(outerRef?: Ref<HTMLDivElement>) {
  const content = useRef<HTMLDivElement>(null);
  const isBlocked = useRef(false);

  useEffect(() => {
    const notePress = ({ target }: Event) => {
      const isOnNotice = target instanceof Element && target.closest(NOTICES) !== null;
      isBlocked.current = isOnNotice || isOutsideDismissBlocked(content.current);
    };
    // The second click of two that have opened it
    const noteClicks = ({ detail: clicks }: MouseEvent) => {
      if (clicks > 1) isBlocked.current = true;
    };
    document.addEventListener('pointerdown', notePress, true);
    document.addEventListener('mousedown', noteClicks, true);
    return () => {
      document.removeEventListener('pointerdown', notePress, true);
      document.removeEventListener('mousedown', noteClicks, true);
    };
  }, []);

  const registerContent = useCallback(
    (element: HTMLDivElement | null) => {
      content.current = element;
      if (typeof outerRef === 'function') return outerRef(element);
      if (outerRef) outerRef.current = element;
    },
    [outerRef],
  );
  const shouldBlockDismiss = useCallback(
    (event: OutsideInteraction) => event.detail.originalEvent.type === 'pointerdown' && isBlocked.current,
    [],
  );
  return { registerContent, shouldBlockDismiss };
}

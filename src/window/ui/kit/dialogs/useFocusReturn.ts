import type { Dialog } from 'radix-ui';
import { type FocusEvent, useRef } from 'react';
import { LAYER } from '../layers.ts';

type ContentProps = Dialog.DialogContentProps;

const CLOSING = `:is(${LAYER})[data-state="closed"]`;
/** What has left already leaves the focus to the body. */
const isLeaving = (element: Element | null) =>
  !element?.isConnected || element === document.body || element.closest(CLOSING) !== null;

/**
 * Gives the focus back to what had it, when a dialog closes that no trigger of its own opened. Takes the
 * caller's own handlers of the dialog's content and answers those to set.
 */
export function useFocusReturn(
  callers: Pick<ContentProps, 'onOpenAutoFocus' | 'onCloseAutoFocus' | 'onBlur'>,
) {
  const origin = useRef<Element | null>(null);
  return {
    onOpenAutoFocus(event: Event) {
      origin.current = document.activeElement;
      callers.onOpenAutoFocus?.(event);
    },
    onBlur(event: FocusEvent<HTMLDivElement>) {
      // A menu whose row opened the dialog closes after that, and tries to give the focus to its own trigger.
      const next = event.relatedTarget;
      const isInside = event.currentTarget.contains(next);
      if (next && !isInside && isLeaving(origin.current)) origin.current = next;
      callers.onBlur?.(event);
    },
    onCloseAutoFocus(event: Event) {
      callers.onCloseAutoFocus?.(event);
      const element = origin.current;
      if (event.defaultPrevented || !(element instanceof HTMLElement) || !element.isConnected) return;
      event.preventDefault();
      element.focus({ preventScroll: true });
    },
  } satisfies ContentProps;
}

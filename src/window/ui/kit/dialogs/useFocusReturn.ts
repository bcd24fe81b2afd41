import { useRef } from 'react';

/** Gives the focus back to what had it before a dialog that no trigger of its own opened. */
export function useFocusReturn() {
  const origin = useRef<HTMLElement | null>(null);
  const keep = (element: EventTarget | null) => {
    if (element instanceof HTMLElement && element !== document.body) origin.current = element;
  };
  return {
    noteOpening: () => keep(document.activeElement),
    /** A menu whose row opened the dialog closes after that, and hands the focus to its own trigger. */
    noteFocusOutside: (event: CustomEvent<{ originalEvent: FocusEvent }>) =>
      keep(event.detail.originalEvent.target),
    giveBack(event: Event) {
      if (event.defaultPrevented || !origin.current?.isConnected) return;
      event.preventDefault();
      origin.current.focus();
    },
  };
}

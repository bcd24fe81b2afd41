/*
 * Hands the newest toast to the service to be read out and carries the answer back into the page.
 * The answer 'closed' dismisses the toast, a number clicks the button at that index, and null does
 * nothing.
 */
import { useEffect } from 'react';
import { bridge } from '../../../bridge/index.ts';
import type { useToast } from '../../kit/toasts/index.ts';

type Toasts = Pick<ReturnType<typeof useToast>, 'newestToast' | 'dismiss'>;

/** Screen readers pass over the pill, so the service has them say what its notices show, with the same buttons. */
export function useSpokenToasts({ newestToast, dismiss }: Toasts): void {
  const { id, title, description, secondaryDescription, isExiting } = newestToast ?? {};
  // A description without a title is already the heading, so it is left out here and not read
  // twice.
  const details = [title && description, secondaryDescription].filter(Boolean).join(' ');
  const heading = title || description;
  const isShown = Boolean(heading) && !isExiting;
  useEffect(() => {
    if (!id || !heading || !isShown) return;
    // The order found here is what the answer's index refers to. The effect runs after the render,
    // when the toast's buttons are in the document.
    const buttons = [
      ...document.querySelectorAll<HTMLElement>(`[data-toast="${id}"] button:not(.toast-close)`),
    ].filter((button) => !button.closest('.toast-error'));
    const notice = { title: heading, details, buttons: buttons.map(({ textContent }) => textContent) };
    bridge.tellScreenReader(notice).then(
      (answer) => (answer === 'closed' ? dismiss(id) : answer !== null && buttons[answer]?.click()),
      () => undefined,
    );
    return () => {
      if (buttons.length > 0) bridge.tellScreenReader(null).catch(() => undefined);
    };
  }, [id, heading, details, isShown, dismiss]);
}

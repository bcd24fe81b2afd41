// The page's way to the service. `openPort` runs in every document of the application's windows before the document's
// own scripts, in a world of its own: the page reaches neither its variables nor the browser's binding. The two talk
// through events on `document`, whose `detail` is a text:
//
//   page -> port   orvane:ready        The page listens. Texts for it wait until this was said, then follow in order.
//   page -> port   orvane:to-service   One text for the service, where the window emits it as `message`.
//   port -> page   orvane:to-page      One text from the service, handed to the window's `post`.
//
// A new document starts afresh: it says `orvane:ready` again, and no text meant for the one before reaches it.
import type { PageScope } from './pageScope.ts';

/** Answers the function that takes a text from the service. */
export function openPort(page: PageScope, toService: (text: string) => void): (text: string) => void {
  let waiting: string[] | null = [];
  const toPage = (detail: string) =>
    page.document.dispatchEvent(new page.CustomEvent('orvane:to-page', { detail }));

  page.document.addEventListener('orvane:ready', () => {
    const texts = waiting ?? [];
    waiting = null;
    for (const text of texts) toPage(text);
  });
  page.document.addEventListener('orvane:to-service', (event) => toService(event.detail));
  return (text) => {
    if (waiting) waiting.push(text);
    else toPage(text);
  };
}

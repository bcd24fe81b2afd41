// Loaded into a page by the test beside it: shows toasts, and notes what the page asks of its window.

import { createRoot } from 'react-dom/client';
import { I18nextProvider } from 'react-i18next';
import { fakeService } from '../../src/window/bridge/testing/fakeService.ts';
import { i18n } from '../../src/window/settings/index.ts';
import { ToastProvider, useToast } from '../../src/window/ui/kit/toasts/index.ts';
import { DictationErrorToast } from '../../src/window/ui/pill/toasts/DictationErrorToast.tsx';
import '../../src/window/ui/page.css';

export interface ToastsPage {
  toast: ReturnType<typeof useToast>['toast'];
  requestedHeights: number[];
}

const requestedHeights: number[] = [];
fakeService({
  resizeDictationErrorWindowToContent(height) {
    requestedHeights.push(height);
    return { success: true, bounds: { x: 0, y: 0, width: 0, height: 0 }, changed: true };
  },
});

function Page() {
  const { toast } = useToast();
  Object.assign(globalThis, { toasts: { toast, requestedHeights } satisfies ToastsPage });
  return null;
}

createRoot(document.body).render(
  <I18nextProvider i18n={i18n}>
    <ToastProvider errorCard={DictationErrorToast}>
      <Page />
    </ToastProvider>
  </I18nextProvider>,
);

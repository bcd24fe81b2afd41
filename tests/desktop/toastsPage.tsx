// Loaded into a page by the test beside it: shows toasts, and notes what the page asks of its window.

import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { I18nextProvider } from 'react-i18next';
import { fakeService } from '../../src/window/bridge/testing/fakeService.ts';
import { i18n } from '../../src/window/settings/index.ts';
import { ToastProvider, useToast } from '../../src/window/ui/kit/toasts/index.ts';
import { PillCommandMenu } from '../../src/window/ui/pill/parts/PillCommandMenu.tsx';
import { DictationErrorToast } from '../../src/window/ui/pill/toasts/DictationErrorToast.tsx';
import '../../src/window/ui/page.css';

export interface ToastsPage {
  toast: ReturnType<typeof useToast>['toast'];
  dismiss: ReturnType<typeof useToast>['dismiss'];
  showMenu(shown: boolean): void;
  requestedHeights: number[];
}

/**
 * One array for the life of the page, so the test can count the requests in order.
 */
const requestedHeights: number[] = [];
fakeService({
  // Answers as if the window had been resized but changes nothing: the test sets the size itself
  // and so decides when the toasts get their room.
  resizeDictationErrorWindowToContent(height) {
    requestedHeights.push(height);
    return { success: true, bounds: { x: 0, y: 0, width: 0, height: 0 }, changed: true };
  },
});

const ignore = () => undefined;

function Page() {
  const { toast, dismiss } = useToast();
  const [hasMenu, showMenu] = useState(false);
  // Runs on each render, and the test waits for this global to appear before its first command.
  // The functions are replaced by the current ones, while the list of heights stays the same
  // array.
  Object.assign(globalThis, { toasts: { toast, dismiss, showMenu, requestedHeights } satisfies ToastsPage });
  if (!hasMenu) return null;
  return (
    <div style={{ position: 'absolute', right: 12, bottom: 12, width: 40, height: 40 }}>
      <PillCommandMenu
        buttonRef={{ current: null }}
        align="right"
        isRecording={false}
        isMeetingRecorded={false}
        isHovered={false}
        setWindowInteractivity={ignore}
        onToggleListening={ignore}
        onAskAssistant={ignore}
        onStartMeeting={ignore}
        onHide={ignore}
        onClose={ignore}
      />
    </div>
  );
}

// Page must stand inside the toast provider, from which useToast takes its functions. The provider
// is given the pill's error card, which the test looks for as an alert.
createRoot(document.body).render(
  <I18nextProvider i18n={i18n}>
    <ToastProvider errorCard={DictationErrorToast}>
      <Page />
    </ToastProvider>
  </I18nextProvider>,
);

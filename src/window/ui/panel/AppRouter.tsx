import { useEffect, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import { isFirstRunCompleted, markFirstRunCompleted, reportFirstRun } from '../../panel/firstRun.ts';
import { usePanelStore } from '../../panel/panelNavigation.ts';
import { followSecondClicks } from '../../panel/secondClicks.ts';
import { followTitleBarDrag } from '../../panel/titleBarDrag.ts';
import { focusHeadingLater } from '../kit/keys/focusHeading.ts';
import { lazyPart } from '../kit/lazyPart.tsx';
import { ControlPanel } from './ControlPanel.tsx';
import { LoadingScreen } from './LoadingScreen.tsx';

const FirstRun = lazyPart(
  () => import('../onboarding/OnboardingFlow.tsx'),
  'OnboardingFlow',
  <LoadingScreen />,
);
const DownloadsCard = lazyPart(
  () => import('../onboarding/local/LocalModelDownloadsCard.tsx'),
  'LocalModelDownloadsCard',
);

/** The button that ended the first run is gone, and of what has the focus next a screen reader says nothing. */
function greet(): void {
  document.querySelector<HTMLElement>('nav button')?.focus();
  focusHeadingLater(() => document.querySelector('main h1'));
}

/** The control panel's window: the first run until that is finished, then the panel itself. */
export function AppRouter() {
  const [isCompleted, setIsCompleted] = useState(isFirstRunCompleted);
  const isHomeDone = usePanelStore((panel) => panel.isHomeDone);

  useEffect(() => {
    document.body.spellcheck = false;
    return bridge.getPlatform() === 'darwin' ? followTitleBarDrag() : undefined;
  }, []);

  useEffect(followSecondClicks, []);

  useEffect(() => {
    reportFirstRun(isCompleted);
    // This is also what brings the window onto the screen. The first run asks for frames of its own.
    if (isCompleted) void bridge.setOnboardingWindowMode('restore');
    return isCompleted ? undefined : greet;
  }, [isCompleted]);

  function complete(): void {
    markFirstRunCompleted();
    setIsCompleted(true);
  }

  const placement = isCompleted ? 'control-panel' : 'onboarding';
  return (
    <>
      {isCompleted ? <ControlPanel /> : <FirstRun onComplete={complete} />}
      {(isHomeDone || !isCompleted) && <DownloadsCard key={placement} placement={placement} />}
    </>
  );
}

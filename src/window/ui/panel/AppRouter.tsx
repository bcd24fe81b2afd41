import { type ComponentType, useEffect, useState } from 'react';
import { bridge } from '../../bridge/index.ts';
import { isFirstRunCompleted, markFirstRunCompleted, reportFirstRun } from '../../panel/firstRun.ts';
import { openSettings } from '../../panel/panelNavigation.ts';
import { followTitleBarDrag } from '../../panel/titleBarDrag.ts';
import { ControlPanel } from './ControlPanel.tsx';

export interface FirstRunProps {
  onComplete(result?: { openSettings?: boolean }): void;
}

const FirstRun = null as ComponentType<FirstRunProps> | null;

/** The control panel's window: the first run until that is finished, then the panel itself. */
export function AppRouter() {
  const [isCompleted, setIsCompleted] = useState(isFirstRunCompleted);

  useEffect(() => {
    document.body.spellcheck = false;
    return bridge.getPlatform() === 'darwin' ? followTitleBarDrag() : undefined;
  }, []);

  useEffect(() => {
    reportFirstRun(isCompleted);
    // This is also what brings the window onto the screen. The first run asks for frames of its own.
    if (isCompleted) void bridge.setOnboardingWindowMode('restore');
  }, [isCompleted]);

  const complete: FirstRunProps['onComplete'] = (result) => {
    if (result?.openSettings) openSettings('transcription');
    markFirstRunCompleted();
    setIsCompleted(true);
  };
  return !isCompleted && FirstRun ? <FirstRun onComplete={complete} /> : <ControlPanel />;
}

import { useEffect } from 'react';
import { isFirstRunCompleted, reportFirstRun } from '../../panel/firstRun.ts';
import { App } from './App.tsx';

/** It reports for itself, as a start without the control panel must get its hotkeys too. */
export function PillPage() {
  useEffect(() => reportFirstRun(isFirstRunCompleted()), []);
  return <App />;
}

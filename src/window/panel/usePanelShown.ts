import { useEffect, useState } from 'react';
import { bridge } from '../bridge/index.ts';

/** False once the window is put away. Its page cannot tell by itself: it stays "visible" and goes on drawing. */
export function usePanelShown(): boolean {
  const [isShown, setShown] = useState(true);
  useEffect(() => bridge.onControlPanelVisibilityChanged(setShown), []);
  return isShown;
}

import { useEffect, useState } from 'react';
import { bridge } from '../bridge/index.ts';

/** The window manager changes a window's size before it calls the window maximised. */
const SETTLE_MS = 250;

const ignore = () => undefined;

/** What the buttons of a frameless window do. */
export function useWindowControls() {
  const [isMaximized, setIsMaximized] = useState(false);
  useEffect(() => {
    const ask = () => bridge.windowIsMaximized().then((answer) => setIsMaximized(answer === true), ignore);
    let timer = setTimeout(ask);
    const askSoon = () => {
      clearTimeout(timer);
      timer = setTimeout(ask, SETTLE_MS);
    };
    // Maximising can happen past these buttons, but never without a new size
    addEventListener('resize', askSoon);
    return () => {
      clearTimeout(timer);
      removeEventListener('resize', askSoon);
    };
  }, []);
  return {
    isMaximized,
    minimize: () => bridge.windowMinimize().catch(ignore),
    toggleMaximize: () => bridge.windowMaximize().catch(ignore),
    close: () => bridge.windowClose().catch(ignore),
  };
}

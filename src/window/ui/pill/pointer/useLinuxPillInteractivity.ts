import { type RefObject, useEffect, useRef } from 'react';
import { bridge } from '../../../bridge/index.ts';
import { InputRegionKeeper, regionOf } from './inputRegionKeeper.ts';

interface LinuxPillInteractivityOptions {
  pillRef: RefObject<Element | null>;
  /** A menu, a toast, a panel or a drag needs the whole window. */
  captureWindow: boolean;
  pillInteractive: boolean;
}

/** On Linux the window lets the pointer through everywhere but on the pill. */
export function useLinuxPillInteractivity(options: LinuxPillInteractivityOptions): void {
  const latest = useRef(options);
  latest.current = options;
  const keeper = useRef<InputRegionKeeper>(null);

  useEffect(() => {
    if (bridge.getPlatform() !== 'linux') return;
    const created = new InputRegionKeeper({
      measure() {
        const { captureWindow, pillRef, pillInteractive } = latest.current;
        return captureWindow ? null : regionOf(pillRef.current, pillInteractive);
      },
      send: bridge.setMainWindowInputRegion,
    });
    keeper.current = created;
    const renew = () => created.renew();
    window.addEventListener('resize', renew);
    const unsubscribe = bridge.onMainWindowVisibilityChanged((visible) =>
      visible ? created.renew() : created.rest(),
    );
    return () => {
      window.removeEventListener('resize', renew);
      unsubscribe();
      keeper.current = null;
      created.rest();
      // A window without a pill must not be a hole in the screen
      bridge.setMainWindowInputRegion(null).catch(() => undefined);
    };
  }, []);

  // Whatever moves the pill begins with a new drawing
  useEffect(() => keeper.current?.wake());
}

/*
 * Builds one resize coordinator over the bridge when the page mounts and disposes of it on
 * unmount. The two functions handed out look it up through a ref at each call.
 */
import { useLayoutEffect, useMemo, useRef } from 'react';
import type { PillSizeKey } from '../../../../shared/windows/windowSizes.ts';
import { bridge } from '../../../bridge/index.ts';
import {
  createMainWindowResizeCoordinator,
  dropped,
  type MainWindowResizeCoordinator,
} from './resizeCoordinator.ts';

/**
 * Until the layout effect has run, a request resolves to a dropped result instead of throwing.
 */
const notMounted = () => Promise.resolve(dropped('Resize coordinator not mounted'));

/** The page's two ways to ask for a size; they stay the same for its life. */
export function useResizeCoordinator() {
  const coordinator = useRef<MainWindowResizeCoordinator>(null);
  useLayoutEffect(() => {
    const created = createMainWindowResizeCoordinator(bridge);
    coordinator.current = created;
    return () => created.dispose();
  }, []);
  // A new function here would make useMainWindowSizeOwner dispose of its size owner and build
  // another.
  return useMemo(
    () => ({
      requestMainWindowSize: (sizeKey: PillSizeKey) =>
        coordinator.current?.resizeMainWindow(sizeKey) ?? notMounted(),
      resizeToContent: (surfaceHeight: number) =>
        coordinator.current?.resizeAssistantWindowToContent(surfaceHeight) ?? notMounted(),
    }),
    [],
  );
}

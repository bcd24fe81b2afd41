import { useEffect } from 'react';
import { bridge } from '../../../bridge/index.ts';

/** Whether the whole window takes the pointer. Linux shapes the part that does instead. */
export function setWindowInteractivity(capture: boolean): void {
  if (bridge.getPlatform() !== 'linux') void bridge.setMainWindowInteractivity(capture);
}

/** Lets the pointer through whenever nothing here wants it. */
export function useWindowInteractivity(captureWindow: boolean, hovered: boolean): void {
  useEffect(() => setWindowInteractivity(captureWindow || hovered), [captureWindow, hovered]);
  useEffect(() => () => setWindowInteractivity(false), []);
}

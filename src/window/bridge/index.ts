/*
 * Builds the window's bridge when it is first imported, and also puts it on globalThis.
 */
import { type Bridge, bridgeTable } from '../../shared/bridge/index.ts';
import { createBridge } from './createBridge.ts';
import { createFilePath } from './filePath.ts';
import { PagePort } from './pagePort.ts';
import { platformOf } from './platform.ts';

/**
 * The bridge and the file paths share this port, as each PagePort has its own listener and its own
 * held pushes.
 */
const port = new PagePort();

/** The page's only way to the service. */
export const bridge: Bridge = createBridge(bridgeTable, port, {
  getPlatform: () => platformOf(navigator.platform),
  getPathForFile: createFilePath(port),
});

export const holdPushes = (): (() => void) => port.holdPushes();

declare global {
  var orvane: Bridge;
}
globalThis.orvane = bridge;

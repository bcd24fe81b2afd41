import type { PageBridge } from './member.ts';

/** Every member that crosses between a window and the service, by family. */
export const bridgeTable = {} as const;

export type BridgeTable = typeof bridgeTable;
export type Bridge = PageBridge<BridgeTable>;

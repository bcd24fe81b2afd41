import type { Bounds, ResizeResult } from '../../../../shared/bridge/windowRecords.ts';
import type { PillSizeKey } from '../../../../shared/windows/windowSizes.ts';
import { waitForPageBounds } from './pageBounds.ts';

interface PageResizeResult extends ResizeResult {
  /** Dropped for a newer request, or because nobody resizes any more. */
  superseded?: boolean;
}

export interface MainWindowResizeCoordinator {
  resizeMainWindow(sizeKey: PillSizeKey): Promise<PageResizeResult>;
  resizeAssistantWindowToContent(surfaceHeight: number): Promise<PageResizeResult>;
  dispose(): void;
}

interface CoordinatorNeeds {
  resizeMainWindow(sizeKey: PillSizeKey): Promise<ResizeResult>;
  resizeAssistantWindowToContent(surfaceHeight: number): Promise<ResizeResult>;
  waitForBounds?: (bounds: Bounds) => Promise<void>;
}

interface Request {
  signature: string;
  invoke(): Promise<ResizeResult>;
}

interface Entry extends Request {
  resolve(result: PageResizeResult): void;
  reject(failure: unknown): void;
}

export const dropped = (message: string): PageResizeResult => ({ success: false, superseded: true, message });

/**
 * Every size that the page asks for goes through here: one at a time, and only the newest waits. Heights of a text
 * that is being spoken come faster than windows can follow.
 */
export function createMainWindowResizeCoordinator({
  resizeMainWindow,
  resizeAssistantWindowToContent,
  waitForBounds = waitForPageBounds,
}: CoordinatorNeeds): MainWindowResizeCoordinator {
  let active: Entry | null = null;
  let queued: Entry | null = null;
  let disposed = false;
  /** Where the window stands; unknown after a failure, so that the next request is sent in any case. */
  let last: { signature: string; result: PageResizeResult } | null = null;

  async function run(entry: Entry): Promise<void> {
    active = entry;
    last = null;
    try {
      const result = await entry.invoke();
      if (result.success && result.bounds) await waitForBounds(result.bounds);
      if (result.success) last = { signature: entry.signature, result };
      entry.resolve(result);
    } catch (failure) {
      entry.reject(failure);
    }
    active = null;
    const next = queued;
    queued = null;
    if (next) void run(next);
  }

  function enqueue(request: Request): Promise<PageResizeResult> {
    if (disposed) return Promise.resolve(dropped('Resize queue disposed'));
    if (!active && request.signature === last?.signature) {
      return Promise.resolve({ ...last.result, changed: false });
    }
    return new Promise((resolve, reject) => {
      const entry = { ...request, resolve, reject };
      if (!active) {
        void run(entry);
        return;
      }
      queued?.resolve(dropped('Superseded by a newer resize'));
      queued = entry;
    });
  }

  return {
    resizeMainWindow: (sizeKey) =>
      enqueue({ signature: `size:${sizeKey}`, invoke: () => resizeMainWindow(sizeKey) }),
    resizeAssistantWindowToContent(surfaceHeight) {
      const height = Math.max(1, Math.round(surfaceHeight) || 0);
      return enqueue({
        signature: `assistant-content:${height}`,
        invoke: () => resizeAssistantWindowToContent(height),
      });
    },
    dispose() {
      disposed = true;
      queued?.resolve(dropped('Resize queue disposed'));
      queued = null;
    },
  };
}

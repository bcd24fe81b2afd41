import type { IpcResult } from '../ipcResult.ts';
import type { DictationLifecycle } from '../windows/dictationLifecycle.ts';
import type { HorizontalDirection } from '../windows/pillPosition.ts';

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type PillAnchor = 'bottom-left' | 'bottom-right' | 'center';

/**
 * The pill's window is about to change. The page arms its anchor and sends the token back at once. With the anchor
 * "none" it drops what it armed: a plain move follows, which nobody acknowledges.
 */
export type ResizeMaskRequest = { bounds: Bounds; anchor: PillAnchor; token: number } | { anchor: 'none' };

export interface ResizeResult extends IpcResult {
  bounds?: Bounds;
  message?: string;
  changed?: boolean;
}

export interface DragResult {
  success: boolean;
  message?: string;
}

export interface AgentDictationPillState {
  lifecycle: DictationLifecycle;
  interactive: boolean;
  horizontalDirection: HorizontalDirection;
}

/** The part of the pill's window that takes the pointer, in pixels of its viewport. */
export interface MainWindowInputRegion extends Bounds {
  viewportWidth: number;
  viewportHeight: number;
}

/** A notice as a screen reader tells it. */
export interface SpokenNotice {
  title: string;
  details: string;
  /** What they are called. */
  buttons: readonly string[];
}

import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import type { DragResult, PillAnchor, ResizeResult } from '../../../shared/bridge/windowRecords.ts';
import { START_SETTINGS } from '../../../shared/config/startSettings.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { HorizontalDirection, PillStartPosition } from '../../../shared/windows/pillPosition.ts';
import { type PillSizeKey, WINDOW_SIZES } from '../../../shared/windows/windowSizes.ts';
import type { Display, Displays, Rect, ShellWindow, Size } from '../../../shell/index.ts';
import type { Push } from '../../core/hub/hub.ts';
import type { InputState } from '../inputState.ts';
import {
  fitAssistantContentWindowToWorkArea,
  fitAssistantWindowToWorkArea,
  fitDictationErrorContentWindowToWorkArea,
  fitDictationErrorWindowToWorkArea,
} from '../surfaceFits.ts';
import {
  clampToWorkArea,
  dragWithinDisplays,
  getMainWindowPosition,
  resolveHorizontalWindowDirection,
} from '../windowPosition.ts';
import { MainWindowPlacementCoordinator, type PlacementResult } from './placementCoordinator.ts';
import { ResizeMask } from './resizeMask.ts';

/** What the pill's page asks for: a named size, or one that fits a surface it has measured. */
type SizeRequest = PillSizeKey | { transcriptHeight: number } | { errorCardHeight: number };

/** The window of the program that is being dictated into. */
export interface DictationTarget {
  readonly lastTargetPid: number | null;
  getTargetWindowBounds(processId: number): Promise<Rect | null>;
}

interface PillPlacementNeeds {
  /** The pill's window while it lives. */
  pill(): ShellWindow | null;
  displays: Displays;
  target: DictationTarget;
  input: InputState;
  push: Push;
  logger: Logger;
}

/** Scaled displays round bounds, so a pixel or two is no move of the user's. */
const MOVE_TOLERANCE_PX = 2;

const hasMoved = (from: Rect, to: Rect) =>
  Math.abs(from.x - to.x) > MOVE_TOLERANCE_PX || Math.abs(from.y - to.y) > MOVE_TOLERANCE_PX;

const isSameRect = (a: Rect, b: Rect) =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

const hasSize = (bounds: Rect, size: Size) => bounds.width === size.width && bounds.height === size.height;

const unavailable: ResizeResult = { success: false, message: 'Window not available' };

function resolvePillSize(request: SizeRequest, { workArea }: Display): Size {
  if (typeof request !== 'string') {
    return 'transcriptHeight' in request
      ? fitAssistantContentWindowToWorkArea(request.transcriptHeight, workArea)
      : fitDictationErrorContentWindowToWorkArea(request.errorCardHeight, workArea);
  }
  // A page can send any text
  const size = WINDOW_SIZES[Object.hasOwn(WINDOW_SIZES, request) ? request : 'BASE'];
  if (request === 'ASSISTANT') return fitAssistantWindowToWorkArea(size, workArea);
  if (request.startsWith('DICTATION_ERROR')) return fitDictationErrorWindowToWorkArea(size.height, workArea);
  return size;
}

/** The window grows up and away from the bottom point where the pill stands. */
function grow({ x, y, width, height }: Rect, size: Size, anchor: PillAnchor): Rect {
  const widening = size.width - width;
  const left = { 'bottom-left': 0, center: Math.round(widening / 2), 'bottom-right': widening }[anchor];
  return { x: x - left, y: y + height - size.height, ...size };
}

/** Where the pill's window stands, and how large it is, through a dictation and between them. */
export class PillPlacement {
  readonly #needs: PillPlacementNeeds;
  readonly #coordinator = new MainWindowPlacementCoordinator();
  /** Two changes of the same bounds must never interleave. */
  readonly #changes = new SerialQueue();
  readonly #mask: ResizeMask;
  #startPosition = START_SETTINGS.panelStartPosition;
  /**
   * The bounds from before it grew. Shrinking around the grown bounds instead would inherit whatever the edge of the
   * display did on the way up, and walk the pill a little further each time.
   */
  #restingBounds: Rect | null = null;
  #lastBounds: Rect | null = null;
  /** Held while the window is grown, even when its centre crosses the middle of the display. */
  #heldSide: HorizontalDirection | null = null;
  #isDragged = false;

  constructor(needs: PillPlacementNeeds) {
    this.#needs = needs;
    this.#mask = new ResizeMask(needs.push);
    needs.displays.on('changed', () => void this.#changes.run(() => this.#followDisplays()));
  }

  startBounds(display: Display, size: Size = WINDOW_SIZES.BASE): Rect {
    return getMainWindowPosition(display, size, this.#startPosition);
  }

  resizeMainWindow(sizeKey: PillSizeKey): Promise<ResizeResult> {
    return this.#changes.run(() => this.#performPillResize(sizeKey));
  }

  /** Sizing to content belongs to the live transcript: an open assistant panel scrolls its middle instead. */
  resizeAssistantWindowToContent(transcriptHeight: number): Promise<ResizeResult> {
    const { assistantPanelOpen } = this.#needs.input.now;
    return this.#changes.run(() =>
      this.#performPillResize(assistantPanelOpen ? 'ASSISTANT' : { transcriptHeight }),
    );
  }

  /** Over an open assistant panel an error card is an overlay, and the window keeps its size. */
  async resizeDictationErrorWindowToContent(errorCardHeight: number): Promise<ResizeResult> {
    const window = this.#needs.pill();
    if (window && this.#needs.input.now.assistantPanelOpen) {
      return { success: true, bounds: window.getBounds(), changed: false };
    }
    return this.#changes.run(() => this.#performPillResize({ errorCardHeight }));
  }

  acknowledgeResizeMask(token: number): void {
    this.#mask.acknowledge(token);
  }

  async #performPillResize(request: SizeRequest): Promise<ResizeResult> {
    const window = this.#needs.pill();
    if (!window) return unavailable;
    const current = window.getBounds();
    const display = this.#getPillDisplayFor(current);
    if (this.#lastBounds && hasMoved(this.#lastBounds, current)) this.#forgetGrowth();

    const toRest = request === 'BASE';
    if (!toRest) {
      if (hasSize(current, WINDOW_SIZES.BASE)) this.#restingBounds ??= current;
      this.#heldSide ??= resolveHorizontalWindowDirection(current, display, this.#startPosition);
    }
    const anchor = this.#anchor();
    const wanted =
      (toRest && this.#restingBounds) || grow(current, resolvePillSize(request, display), anchor);
    const bounds = clampToWorkArea(wanted, display);
    const changed = !isSameRect(bounds, current);
    if (changed) {
      await this.#mask.prepare(window, bounds, anchor);
      if (this.#needs.pill() !== window) return unavailable;
      await window.setBounds(bounds);
    }
    this.#lastBounds = bounds;
    if (toRest) {
      this.#forgetGrowth();
      this.notifyPillHorizontalDirection();
    }
    return { success: true, bounds, changed };
  }

  /** Moves a resting pill to its new place at once; it also ends the user's own placement by hand. */
  setPanelStartPosition(position: PillStartPosition): Promise<void> {
    this.#startPosition = position;
    this.#coordinator.resetManualPosition();
    return this.#changes.run(async () => {
      const window = this.#needs.pill();
      if (!window) return;
      const current = window.getBounds();
      this.#forgetGrowth();
      await this.#jump(window, this.startBounds(this.#getPillDisplayFor(current), current));
      this.notifyPillHorizontalDirection();
    });
  }

  /** To the display that shows the program being dictated into, or else to the one under the pointer. */
  repositionToActiveDisplay(targetPid?: Promise<number | null>): Promise<PlacementResult> {
    return this.#coordinator.request(
      () => this.#resolveActiveDisplay(targetPid),
      (display, isCurrent) =>
        this.#changes.run(() => this.#performActiveDisplayReposition(display, isCurrent)),
    );
  }

  /** A monitor that went or shrank can leave the pill where nobody sees it, and the desktop may have moved it anywhere. */
  async #followDisplays(): Promise<void> {
    const window = this.#needs.pill();
    if (!window || this.#isDragged) return;
    const current = window.getBounds();
    const display = this.#getPillDisplayFor(current);
    const bounds = this.#coordinator.placedByHand
      ? clampToWorkArea(current, display)
      : this.startBounds(display, current);
    if (isSameRect(bounds, current)) return;
    this.#forgetGrowth();
    await this.#jump(window, bounds);
    this.notifyPillHorizontalDirection();
  }

  cancelPendingPlacement(): void {
    this.#coordinator.cancelPending();
  }

  async #resolveActiveDisplay(targetPid?: Promise<number | null>): Promise<Display> {
    const { displays, target } = this.#needs;
    const processId = targetPid ? await targetPid.catch(() => null) : target.lastTargetPid;
    const bounds = processId === null ? null : await target.getTargetWindowBounds(processId);
    return bounds ? displays.matching(bounds) : displays.nearest(await displays.cursor());
  }

  async #performActiveDisplayReposition(
    display: Display,
    isCurrent: () => boolean,
  ): Promise<PlacementResult> {
    const window = this.#needs.pill();
    if (!window || !isCurrent() || this.#isDragged) {
      return { applied: false, reason: 'superseded' };
    }
    const current = window.getBounds();
    if (this.#getPillDisplayFor(current).id === display.id) {
      // A rearranged monitor can leave the pill just past the edge, where nobody sees it
      const bounds = clampToWorkArea(current, display);
      if (isSameRect(bounds, current)) return { applied: false, reason: 'same-display' };
      this.#restingBounds = null;
      await this.#jump(window, bounds);
      return { applied: true, bounds };
    }
    const bounds = this.startBounds(display, current);
    const move = { from: current, to: bounds, displayId: display.id };
    this.#needs.logger.debug('Moving dictation panel to the active display', move, 'window');
    this.#forgetGrowth();
    await this.#jump(window, bounds);
    this.notifyPillHorizontalDirection();
    return { applied: true, bounds };
  }

  /** A move that is no anchored resize: a mask still waiting for other bounds would hold the page askew. */
  async #jump(window: ShellWindow, bounds: Rect): Promise<void> {
    this.#mask.drop(window);
    this.#lastBounds = bounds;
    await window.setBounds(bounds);
  }

  startWindowDrag(): DragResult {
    const window = this.#needs.pill();
    if (!window) return unavailable;
    this.cancelPendingPlacement();
    if (!this.#isDragged) void this.#drag(window);
    return { success: true };
  }

  /** Every click on the pill is a short drag; only a real move hands its place to the user. */
  async #drag(window: ShellWindow): Promise<void> {
    const start = window.getBounds();
    this.#isDragged = true;
    try {
      await dragWithinDisplays(window, this.#needs.displays);
    } catch (failure) {
      this.#needs.logger.error('Failed to start window drag:', failure);
    }
    this.#isDragged = false;
    const bounds = window.getBounds();
    if (hasMoved(start, bounds)) {
      this.#coordinator.markManuallyPositioned();
      this.#restingBounds = null;
      this.#lastBounds = bounds;
    }
    this.#heldSide = null;
    this.notifyPillHorizontalDirection();
  }

  getMainWindowHorizontalDirection(): HorizontalDirection {
    const bounds = this.#needs.pill()?.getBounds();
    if (!bounds) return this.#startPosition === 'bottom-left' ? 'left' : 'right';
    return resolveHorizontalWindowDirection(bounds, this.#getPillDisplayFor(bounds), this.#startPosition);
  }

  /** The desktop may give the window its place only after the page has asked for its side. */
  windowMoved(): void {
    if (!this.#heldSide && !this.#isDragged) this.notifyPillHorizontalDirection();
  }

  notifyPillHorizontalDirection(): void {
    const direction = this.getMainWindowHorizontalDirection();
    this.#needs.push.to(this.#needs.pill(), 'onMainWindowHorizontalDirectionChanged', direction);
  }

  #anchor(): PillAnchor {
    if (this.#startPosition === 'center') return 'center';
    return `bottom-${this.#heldSide ?? this.getMainWindowHorizontalDirection()}`;
  }

  #forgetGrowth(): void {
    this.#restingBounds = null;
    this.#heldSide = null;
  }

  /** The pill stands at its window's bottom edge, so the display under that edge is its own. */
  #getPillDisplayFor({ x, y, width, height }: Rect): Display {
    return this.#needs.displays.nearest({ x: x + width / 2, y: y + height });
  }
}

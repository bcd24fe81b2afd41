import { waitForVisualFrames } from '../../../waitForVisualFrames.ts';

interface PillVisibilityHandoffOptions {
  onSuppressedChange(suppressed: boolean): void;
  /** Asked at the end: the window goes away instead of showing the pill. */
  shouldAutoHide?: () => boolean;
  hideWindow?: () => Promise<unknown>;
  waitForFrames?: () => Promise<unknown>;
}

interface PillVisibilityHandoff {
  readonly suppressed: boolean;
  suppress(): void;
  /** Does what the pill is hidden for, and then shows it. */
  releaseAfter(settle: () => Promise<unknown>): Promise<{ released: boolean; superseded: boolean }>;
  cancel(): void;
  dispose(): void;
}

/** Hides the pill while its window changes, so that nobody sees it in its old place. The newest call wins. */
export function createPillVisibilityHandoff({
  onSuppressedChange,
  shouldAutoHide = () => false,
  hideWindow = async () => undefined,
  waitForFrames = waitForVisualFrames,
}: PillVisibilityHandoffOptions): PillVisibilityHandoff {
  let generation = 0;
  let suppressed = false;
  let disposed = false;

  const publish = (next: boolean) => {
    if (next === suppressed || disposed) return;
    suppressed = next;
    onSuppressedChange(next);
  };

  return {
    get suppressed() {
      return suppressed;
    },
    suppress() {
      generation += 1;
      publish(true);
    },
    async releaseAfter(settle) {
      generation += 1;
      const mine = generation;
      const isCurrent = () => generation === mine && !disposed;
      // A window that is gone must not leave the next page without a pill
      try {
        await settle();
        if (isCurrent()) await (shouldAutoHide() ? hideWindow() : waitForFrames());
      } catch {}
      if (!isCurrent()) return { released: false, superseded: true };
      publish(false);
      return { released: true, superseded: false };
    },
    cancel() {
      generation += 1;
    },
    dispose() {
      disposed = true;
    },
  };
}

/*
 * Checks which display is pictured, how the picture shrinks until it fits, and how access is
 * reported on Linux and macOS. The displays and the encoder are stubs: each display has its own
 * size, so the recorded encoder attempts also show which one was chosen.
 */
import { expect, it, vi } from 'vitest';
import type { AccessStatus } from '../../shared/bridge/systemAccess.ts';
import { silentLogger } from '../../shared/logger.ts';
import type { Display } from '../../shell/index.ts';
import type { EncodeJpeg } from './encodeJpeg.ts';
import { ScreenContextCapture, type ScreenContextCaptureNeeds } from './screenContextCapture.ts';

const display = (width: number, height: number) => ({ bounds: { x: 0, y: 0, width, height } }) as Display;

function screenWith(sizes: number[], needs: Partial<ScreenContextCaptureNeeds> = {}) {
  // Each call takes the next size as the length of its JPEG. When the list is used up,
  // Buffer.alloc throws on NaN, which plays the failing encoder.
  const encodeJpeg = vi.fn<EncodeJpeg>(async () => Buffer.alloc(sizes.shift() ?? Number.NaN));
  const capture = vi.fn(async ({ bounds }: Display) => ({ ...bounds, bgra: new Uint8Array() }));
  const displays = {
    matching: () => display(1280, 800),
    nearest: () => display(3840, 2160),
    primary: () => display(1, 1),
    cursor: async () => ({ x: 0, y: 0 }),
    capture,
  };
  const screen = new ScreenContextCapture({
    platform: 'linux',
    readMacAccess: () => 'unknown',
    isWayland: false,
    displays,
    encodeJpeg,
    logger: silentLogger,
    ...needs,
  });
  const attempts = () =>
    encodeJpeg.mock.calls.map(([, { width, height, quality }]) => `${width}x${height}@${quality}`);
  return { screen, capture, attempts };
}

it("pictures the target's display, and never enlarges it", async () => {
  // Exactly the limit still passes, and 1280 is below 1568, so the size stays as it is.
  const { screen, attempts } = screenWith([1_500_000]);
  expect(await screen.captureActiveDisplay({ x: 0, y: 0, width: 9, height: 9 })).toMatchObject({
    mediaType: 'image/jpeg',
  });
  expect(attempts()).toEqual(['1280x800@82']);
});

it('gives up quality, then size, then the picture', async () => {
  // One byte over the limit fails all four attempts. 3840x2160 times 1568/3840 gives 1568x882, and
  // that times 1024/1568 gives 1024x576.
  const { screen, attempts, capture } = screenWith(Array(4).fill(1_500_001));
  expect(await screen.captureActiveDisplay(null)).toBeNull();
  expect(attempts()).toEqual(['1568x882@82', '1568x882@70', '1568x882@55', '1024x576@55']);
  // The attempts share a single capture, so they differ only in encoding.
  expect(capture).toHaveBeenCalledOnce();
});

it('answers nothing when the encoder fails, and does not even try on Wayland', async () => {
  expect(await screenWith([]).screen.captureActiveDisplay(null)).toBeNull();
  const { screen, capture } = screenWith([1], { isWayland: true });
  expect([
    await screen.captureActiveDisplay(null),
    screen.getAccessResult().supported,
    capture.mock.calls,
  ]).toEqual([null, false, []]);
});

it('asks macOS by trying, and knows that a grant takes a new start', async () => {
  // The constructor remembers this as the status at launch, so the later change to granted must
  // ask for a relaunch.
  let status: AccessStatus = 'denied';
  const { screen, capture } = screenWith([], { platform: 'darwin', readMacAccess: () => status });
  expect(await screen.requestAccess()).toBe(true);
  expect(capture).toHaveBeenCalledOnce();
  status = 'granted';
  expect(screen.getAccessResult()).toEqual({ granted: true, status, supported: true, needsRelaunch: true });
});

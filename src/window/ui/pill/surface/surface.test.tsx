/*
 * Checks the height rules on plain SurfacePart values, with no layout needed, and the closing
 * report of VoiceModePanelCore on fake timers.
 */
import { fireEvent, render } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { measureSurface, SurfaceHeight, type SurfacePart } from './surfaceHeight.ts';
import { VoiceModePanelCore } from './VoiceModePanelCore.tsx';

const part = (height: number, facts: Partial<SurfacePart> = {}): SurfacePart => ({
  height,
  scrollHeight: height,
  isSizeSource: false,
  isScrollRegion: false,
  ...facts,
});

// The border of 2 joins the sum, which is rounded up: 2 + 180.4 + 64 gives 247. In the last row
// the size source is not added as a part of its own; its 300 replaces the scroll region's 50, so 2
// + 300 + 64 gives 366.
test.each<[string, SurfacePart[], number]>([
  ['what it shows', [part(100), part(64)], 166],
  ['text that is cut off', [part(100, { scrollHeight: 180.4 }), part(64)], 247],
  [
    'the text that its scrolling part would like to show',
    [part(50, { isScrollRegion: true }), part(300, { isSizeSource: true }), part(64)],
    366,
  ],
])('a surface is measured by %s', (_what, parts, height) => {
  expect(measureSurface(2, parts)).toBe(height);
});

describe('the height of a live transcript', () => {
  it('is told when it changes by a pixel or shows another text, up to its cap', () => {
    const height = new SurfaceHeight(538);
    // 152.5 is less than a pixel from the reported 152 and has the same revision, hence null. The
    // new revision 'b' gets 152 told again, and 700 is cut to the cap.
    expect([
      height.propose(152, 'a'),
      height.propose(152.5, 'a'),
      height.propose(152, 'b'),
      height.propose(700, 'b'),
    ]).toEqual([152, null, 152, 538]);
  });

  it('never falls while it is stable, and rises only when the window has made room', () => {
    const height = new SurfaceHeight(538);
    height.setStable(true);
    height.propose(300, 1);
    // Proposing 300 leaves the floor unset; only reach(300) sets it, and the later 200 is then
    // lifted to 300.
    expect(height.floor).toBeNull();
    height.reach(300);
    expect([height.floor, height.propose(200, 2)]).toEqual([300, 300]);
    height.setStable(false);
    expect([height.floor, height.propose(200, 3)]).toEqual([null, 200]);
  });
});

describe('a closing assistant', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  const close = (report: () => void) =>
    render(
      <VoiceModePanelCore
        mode="assistant"
        open={false}
        closing
        label="Assistant"
        onClosingFadeComplete={report}
      >
        <p>An answer</p>
      </VoiceModePanelCore>,
    );

  it('says once that its content has faded', () => {
    const report = vi.fn();
    const { getByText } = close(report);
    fireEvent.transitionEnd(getByText('An answer'), { propertyName: 'opacity' });
    // Runs well past the 220 ms timer, which must find the report already taken.
    vi.advanceTimersByTime(1000);
    expect(report).toHaveBeenCalledTimes(1);
  });

  it('says so too when no transition ends', () => {
    const report = vi.fn();
    close(report);
    vi.advanceTimersByTime(219);
    expect(report).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    expect(report).toHaveBeenCalledTimes(1);
  });
});

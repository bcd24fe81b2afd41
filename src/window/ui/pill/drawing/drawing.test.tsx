/*
 * Checks the arithmetic behind the pill's drawings, mostly through pure functions: outline,
 * easing, bar heights and morph. Two parts need React: the presence hook runs on fake timers, and
 * the pill is rendered to read its inline size. Expected values are worked out from the constants
 * of the modules, so a change to those has to be matched here.
 */
import { act, render, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { VOICE_PILL_FOOTPRINT } from '../../../../shared/windows/pillFootprint.ts';
import { pillGrowEase, usePresenceProgress } from './growth.ts';
import { barHeight, nextBars, RESTING_BARS } from './LiveWaveform.tsx';
import { buildLiquidOutlinePath, liquidBlendRadius } from './liquidOutline.ts';
import { identityMorph } from './VoiceIdentityIcon.tsx';
import { VoicePillControl } from './VoicePillControl.tsx';

describe('the liquid outline', () => {
  // The pill ends at x = 98 and both shapes share the middle line y = 18, so `cx` and `k` alone
  // decide whether they join.
  const outlineWith = (cx: number, k: number) =>
    buildLiquidOutlinePath({ pill: { w: 98, h: 36 }, circle: { cx, cy: 18, r: 14 } }, { k });
  const numbersOf = (d: string) =>
    [...d.matchAll(/(-?[\d.]+) (-?[\d.]+)/g)].map(([, x, y]) => [Number(x), Number(y)]);

  // The gaps are 88 pixels, an overlap of one, and 8. The last is bridged only by blending: midway
  // both distances are 4, and the blend takes off 24 / 4 = 6, which leaves -2, inside.
  it.each([
    ['apart', 200, 24, 2],
    ['touching', 111, 0, 1],
    ['melted together', 120, 24, 1],
  ])('draws shapes that are %s', (_how, cx, k, loops) => {
    const outline = outlineWith(cx, k);
    expect(outline.loops).toBe(loops);
    expect(outline.d.match(/Z/g)).toHaveLength(loops);
  });

  it('follows both shapes to within half a pixel', () => {
    // Without blending the true edges are known: the circle ends at 120 + 14 = 134, and the pill
    // gives the other three.
    const points = numbersOf(outlineWith(120, 0).d);
    const [xs, ys] = [points.map(([x = 0]) => x), points.map(([, y = 0]) => y)];
    const edges = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
    for (const [index, edge] of [0, 134, 0, 36].entries()) {
      expect(Math.abs((edges[index] ?? 0) - edge)).toBeLessThan(0.5);
    }
  });

  it('melts only as the control comes out', () => {
    // Half-way gives 24 × 0.25 × 2 = 12, and a presence above 1 is clamped.
    expect([0, 0.5, 1, 2].map((presence) => liquidBlendRadius(presence))).toEqual([0, 12, 24, 24]);
  });
});

test('the curve drawn by hand is the one of the style sheet', () => {
  // Read from a browser's cubic-bezier(0.2, 0, 0, 1)
  expect([0, 0.25, 0.5, 0.75, 1].map((x) => Number(pillGrowEase(x).toFixed(2)))).toEqual([
    0, 0.61, 0.88, 0.98, 1,
  ]);
});

describe('what comes and goes', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('takes half the time when it turns back half-way', () => {
    const { result, rerender } = renderHook(usePresenceProgress, { initialProps: false });
    const elapse = (milliseconds: number) => act(() => void vi.advanceTimersByTime(milliseconds));
    rerender(true);
    // The easing is steep at first, so half is passed well before half the time. The way back is
    // measured from the value, not from the time spent.
    while (result.current < 0.5) elapse(4);
    const turnedAt = result.current;
    rerender(false);
    // The extra 40 ms leaves room for frames: the animation counts from its first frame and ends
    // on the first one past its duration.
    elapse(280 * turnedAt + 40);
    expect(result.current).toBe(0);
  });
});

// An eighth gives 4 + 18 = 22, the greatest height; louder levels stop there and negative ones
// count as silence.
test.each([
  [0, 4],
  [-1, 4],
  [0.125, 22],
  [0.9, 22],
])('a level of %f makes a bar of %f pixels', (level, height) => {
  expect(barHeight(level)).toBe(height);
});

test('the icon shows one identity at either end', () => {
  expect([identityMorph(0), identityMorph(1)]).toEqual([
    { glyphOpacity: 1, dotOpacity: 1, glyphScale: 1, agentOpacity: 0, agentScale: 0.7 },
    { glyphOpacity: 0, dotOpacity: 0, glyphScale: 0.6, agentOpacity: 1, agentScale: 1 },
  ]);
});

test.each<[Partial<Parameters<typeof VoicePillControl>[0]>, string]>([
  [{ state: 'idle' }, 'circle'],
  [{ state: 'idle', expanded: true }, 'capsule'],
  [{ state: 'recording' }, 'capsule'],
  [{ state: 'recording', collapseToLogo: true }, 'circle'],
  [{ state: 'thinking', expanded: true }, 'circle'],
  [{ state: 'idle', variant: 'panel' }, 'capsule'],
  [{ state: 'idle', variant: 'panel', waveformOnlyWhileRecording: true }, 'circle'],
])('with %o the pill is a %s', (props, shape) => {
  // The row's props come last and so override the defaults before them.
  const pill = render(
    <VoicePillControl variant="floating" state="idle" getAudioLevel={() => null} {...props} />,
  ).container.firstElementChild as HTMLElement;
  const { width, height } = VOICE_PILL_FOOTPRINT[shape === 'circle' ? 'idle' : 'recording'];
  expect([pill.style.width, pill.style.height]).toEqual([`${width}px`, `${height}px`]);
});

test('the newest sample stands on the right', () => {
  // `reduce` also passes an index, which `nextBars` ignores. The null sample enters as a resting
  // bar of 4 between the two full ones.
  expect([0.125, null, 0.125].reduce(nextBars, RESTING_BARS)).toEqual([4, 4, 4, 4, 4, 4, 4, 4, 22, 4, 22]);
});

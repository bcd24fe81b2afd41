/*
 * Pins window sizes worked out from a work area and a requested or measured height. The expected
 * numbers include the gutter of 24 on both axes.
 */
import { expect, it } from 'vitest';
import { WINDOW_SIZES } from '../../shared/windows/windowSizes.ts';
import {
  fitAssistantContentWindowToWorkArea,
  fitAssistantWindowToWorkArea,
  fitDictationErrorContentWindowToWorkArea,
  fitDictationErrorWindowToWorkArea,
} from './surfaceFits.ts';

const size = (width: number, height: number) => ({ width, height });
const desktop = size(1440, 875);

// The height follows from the rounded width, so it can miss the work area by one: 332 wide gives
// 399, not 400.
it.each([
  [desktop, size(466, 562)],
  [size(1280, 695), size(466, 562)],
  [size(1024, 500), size(415, 500)],
  [size(800, 400), size(332, 399)],
  [size(30, 30), size(28, 29)],
])('keeps the assistant panel in proportion on a work area of %o', (workArea, fitted) => {
  expect(fitAssistantWindowToWorkArea(WINDOW_SIZES.ASSISTANT, workArea)).toEqual(fitted);
});

// Heights go in as surfaces and come out as windows: 300 gives 324. Both 100 and undefined end at
// the least surface, 152, and so at 176.
it.each([
  [300, desktop, size(466, 324)],
  [1000, desktop, size(466, 562)],
  [100, desktop, size(466, 176)],
  [undefined, desktop, size(466, 176)],
  [152.5, desktop, size(466, 177)],
  [1000, size(1024, 500), size(415, 500)],
])('fits a live transcript of height %s on %o', (height, workArea, fitted) => {
  expect(fitAssistantContentWindowToWorkArea(height, workArea)).toEqual(fitted);
});

it.each([
  [40, desktop, size(466, 112)],
  ['tall', desktop, size(466, 112)],
  [200, desktop, size(466, 224)],
  [1000, size(1440, 300), size(250, 300)],
])('fits an error card of height %s on %o', (height, workArea, fitted) => {
  expect(fitDictationErrorContentWindowToWorkArea(height, workArea)).toEqual(fitted);
});

// This height is already the window's, so no gutter is added.
it.each([
  [112, desktop, size(466, 112)],
  [168, size(1440, 100), size(86, 100)],
])('fits a fixed error card of height %i on %o', (height, workArea, fitted) => {
  expect(fitDictationErrorWindowToWorkArea(height, workArea)).toEqual(fitted);
});

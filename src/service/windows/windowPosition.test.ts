import { expect, it } from 'vitest';
import type { PillStartPosition } from '../../shared/windows/pillPosition.ts';
import {
  clampToWorkArea,
  getMainWindowPosition,
  getNotificationPosition,
  resolveHorizontalWindowDirection,
} from './windowPosition.ts';

const display = (x: number, y: number, width: number, height: number) => ({
  workArea: { x, y, width, height },
});
const desktop = display(0, 25, 1440, 875);
const pill = { width: 208, height: 120 };

it.each<[PillStartPosition, ReturnType<typeof display>, { x: number; y: number }]>([
  ['bottom-right', desktop, { x: 1228, y: 776 }],
  ['bottom-left', desktop, { x: 4, y: 776 }],
  ['center', desktop, { x: 616, y: 776 }],
  ['bottom-right', display(-1920, 0, 1920, 1050), { x: -212, y: 926 }],
])('starts a pill at %s of %o', (position, on, corner) => {
  expect(getMainWindowPosition(on, pill, position)).toEqual({ ...corner, ...pill });
});

it('puts a meeting prompt at the top centre', () => {
  expect(getNotificationPosition(desktop)).toEqual({ x: 524, y: 41, width: 392, height: 92 });
});

it('keeps a window on the display, and one that is too wide at its left edge', () => {
  expect(clampToWorkArea({ x: 1400, y: 0, ...pill }, desktop)).toMatchObject({ x: 1232, y: 25 });
  expect(clampToWorkArea({ x: 100, y: 100, width: 2000, height: 120 }, desktop)).toMatchObject({
    x: 0,
    y: 100,
  });
});

it.each<[number, PillStartPosition, string]>([
  [4, 'bottom-right', 'left'],
  [1228, 'bottom-left', 'right'],
  [616, 'bottom-left', 'left'],
  [616, 'bottom-right', 'right'],
  [4, 'center', 'right'],
])('a pill at x %i with the start position %s faces %s', (x, position, side) => {
  expect(resolveHorizontalWindowDirection({ x, y: 776, ...pill }, desktop, position)).toBe(side);
});

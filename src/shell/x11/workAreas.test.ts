/*
 * Runs the struts of panels through `workAreas`, with two displays of unequal height side by side
 * and with one alone, then adds what `unseenPanels` derives from the desktop's own work area.
 */
import { expect, it } from 'vitest';
import { unseenPanels, workAreas } from './workAreas.ts';

const left = { x: 0, y: 0, width: 1600, height: 900 };
const right = { x: 1600, y: 0, width: 1280, height: 1024 };
const screen = { width: 2880, height: 1024 };

it('takes each panel from its own display only', () => {
  const topOfLeft = [0, 0, 30, 0, 0, 0, 0, 0, 0, 1599, 0, 0];
  // The edge lies at 1024 - 164 = 860, which takes 40 from the left display's 900.
  const bottomOfLeft = [0, 0, 0, 164, 0, 0, 0, 0, 0, 0, 0, 1599]; // counted from the taller display's end
  const startOfRight = [1650, 0, 0, 0, 0, 1023, 0, 0, 0, 0, 0, 0];
  const endOfRight = [0, 60, 0, 0, 0, 0, 0, 1023, 0, 0, 0, 0];
  expect(workAreas([left, right], screen, [topOfLeft, bottomOfLeft, startOfRight, endOfRight])).toEqual([
    { x: 0, y: 30, width: 1600, height: 830 },
    { x: 1650, y: 0, width: 1170, height: 1024 },
  ]);
});

it('leaves a display without panels whole', () => {
  expect(workAreas([left], left, [])).toEqual([left]);
});

it('keeps off a panel that only the desktop’s own work area tells of', () => {
  const bottom = [0, 0, 0, 40, 0, 0, 0, 0, 0, 0, 0, 1599];
  const areaLess = (height: number) =>
    workAreas([left], left, [bottom, ...unseenPanels([0, 0, 1600, 900 - height], left, [bottom])]);
  // 60 is more than the known panel's 40, so a second strut is added; an equal 40 adds none.
  expect(areaLess(60)).toEqual([{ ...left, height: 840 }]);
  expect(areaLess(40)).toEqual([{ ...left, height: 860 }]);
  expect(unseenPanels([], left, [])).toEqual([]);
});

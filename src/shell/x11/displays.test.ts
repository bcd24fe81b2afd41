import { expect, it } from 'vitest';
import { startOfPointer } from './displays.ts';

const display = (x: number) => ({ x, y: 0, width: 1100, height: 800 });

it.each([
  ['one display', { width: 1100, height: 800 }, [display(0)], { x: 550, y: 400 }],
  ['two side by side', { width: 2200, height: 800 }, [display(0), display(1100)], { x: 1100, y: 400 }],
  ['a gap between them', { width: 2700, height: 800 }, [display(0), display(1600)], { x: 1600, y: 400 }],
])('knows where a pointer rests that has never moved: %s', (_, screen, displays, start) => {
  expect(startOfPointer(screen, displays)).toEqual(start);
});

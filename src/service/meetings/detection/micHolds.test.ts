import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import type { ShellWindow } from '../../../shell/index.ts';
import { MicHolds } from './micHolds.ts';

test('the microphone counts as held until the last window lets go or loses its page', () => {
  const holds = new MicHolds();
  const told: boolean[] = [];
  holds.on('changed', (isHeld) => told.push(isHeld));
  const [pill, panel] = [new EventEmitter() as ShellWindow, new EventEmitter() as ShellWindow];
  for (const window of [pill, pill, panel]) holds.tell(window, true);
  holds.tell(panel, false);
  pill.emit('document-start');
  pill.emit('closed');
  expect(told).toEqual([true, true, true, false]);
});

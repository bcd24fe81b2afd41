import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import type { ShellWindow } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { MicHolds } from './micHolds.ts';

test('the microphone counts as held until the last window lets go or loses its page', () => {
  const { hub, callFrom } = fakeHub();
  const told: boolean[] = [];
  new MicHolds(hub).on('changed', (isHeld) => told.push(isHeld));
  const [pill, panel] = [new EventEmitter() as ShellWindow, new EventEmitter() as ShellWindow];
  for (const window of [pill, pill, panel]) callFrom(window, 'micWarmHoldChanged', true);
  callFrom(panel, 'micWarmHoldChanged', false);
  pill.emit('document-start');
  pill.emit('closed');
  expect(told).toEqual([true, true, true, false]);
});

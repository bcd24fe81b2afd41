import { EventEmitter } from 'node:events';
import { expect, it, vi } from 'vitest';
import type { Platform } from '../../shared/platform.ts';
import type { ShellEvents, ShellWindow } from '../../shell/index.ts';
import { answerShellEvents } from './shellEvents.ts';

function running(platform: Platform, isEnding = false) {
  const done: string[] = [];
  const step = (name: string) => async () => void done.push(name);
  const shell = Object.assign(new EventEmitter<ShellEvents>(), { windows: [] });
  answerShellEvents({
    platform,
    shell,
    pill: { createMainWindow: step('pill'), enforceMainWindowOnTop: vi.fn() },
    controlPanel: { createControlPanelWindow: step('panel') },
    onFocus: vi.fn(),
    quit: step('quit'),
    isEnding: () => isEnding,
    startAgain: step('start again'),
  });
  return { shell, done };
}

it.each(['activate', 'second-launch'] as const)('brings both windows back at %s', async (event) => {
  const { shell, done } = running('darwin');
  shell.emit(event);
  await expect.poll(() => done).toEqual(['pill', 'panel']);
});

it('starts again for a user who wants it back while it ends', () => {
  const { shell, done } = running('linux', true);
  shell.emit('second-launch', []);
  expect(done).toEqual(['start again']);
});

it.each([
  ['linux', ['quit']],
  ['win32', ['quit']],
  ['darwin', []],
] as const)('on %s the last window that closes leads to %j', (platform, expected) => {
  const { shell, done } = running(platform);
  const window = new EventEmitter();
  shell.emit('opened', window as unknown as ShellWindow);
  window.emit('closed');
  expect(done).toEqual(expected);
});

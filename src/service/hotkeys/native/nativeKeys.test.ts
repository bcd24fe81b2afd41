/*
 * Tests the key listeners with real child processes, each a small shell script that prints the
 * lines a listener would. The first tests use NativeKeyManager alone: how often it starts,
 * restarts and reports. The later ones put NativeKeys between it and a hotkey manager, and check
 * the watched hotkeys, the presses and the fall back to tapping. The processes run in real time,
 * so results are awaited or given a fixed delay.
 */
import { once } from 'node:events';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { delay } from '../../../shared/async/delay.ts';
import type { ActivationMode } from '../../../shared/hotkeys/hotkeyClasses.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { translate } from '../../core/i18nMain.ts';
import { InputState } from '../../windows/inputState.ts';
import { FakeWindow } from '../../windows/testing/fakeShell.ts';
import { aHotkeyManager } from '../testing/fakes.ts';
import { NativeKeyManager } from './nativeKeyManager.ts';
import { NativeKeys } from './nativeKeys.ts';

let folder: string;
const managers: NativeKeyManager[] = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-keys-test-'));
});
afterEach(() => {
  // The listeners are stopped before the folder with their program goes. Taking them out of the
  // list keeps them from the next test.
  for (const manager of managers.splice(0)) manager.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** A listener that runs a shell script; `$1` is the hotkey. */
function aManager(script: string | null): NativeKeyManager {
  const program = join(folder, 'listener');
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
  // Null stands for a program that is not installed. The file is written all the same but never
  // found.
  const findProgram = () => (script === null ? null : program);
  const manager = new NativeKeyManager({ platform: 'linux', logger: silentLogger, findProgram });
  managers.push(manager);
  return manager;
}
/**
 * With exec the sleep takes the place of the shell, so killing the child ends it and leaves no
 * process behind.
 */
const STAY = 'exec sleep 60';

test('one listener runs for each hotkey, however often they are set', async () => {
  // The line comes in two pieces and ends with a carriage return, so it is recognised only if the
  // pieces are joined and the end is trimmed.
  const manager = aManager(`echo "$1" >> ${folder}/started; printf 'KEY_'; printf 'DOWN\\r\\n'; ${STAY}`);
  const pressed: string[] = [];
  manager.on('key-down', (hotkey) => pressed.push(hotkey));
  manager.setKeys(['F8', 'F8', 'Control+Super']);
  // Both hotkeys have a listener by now, so the second call starts none, whatever the order.
  manager.setKeys(['Control+Super', 'F8']);
  await vi.waitFor(() => expect(pressed.sort()).toEqual(['Control+Super', 'F8']));
});

test('a listener that keeps dying is reported once, and started again when its hotkey is still wanted', async () => {
  const manager = aManager('echo KEY_DOWN; exit 3');
  const failures: string[] = [];
  manager.on('failed', ({ message }) => failures.push(message));
  manager.setKeys(['F8']);
  // Three restarts are allowed within a minute, so the fourth death is the one reported.
  await vi.waitFor(() => expect(failures).toEqual(['Linux key listener exited with code 3 signal null']));
  const again = once(manager, 'key-down');
  // The failed listener has been forgotten, so F8 counts as missing and is started although the
  // list is the same.
  manager.setKeys(['F8']);
  expect(await again).toEqual(['F8']);
});

test('a listener that is killed lets go of its key, and another takes its place', async () => {
  const manager = aManager('echo KEY_DOWN; kill -KILL $$');
  const heard: string[] = [];
  manager.on('key-down', () => heard.push('down')).on('key-up', () => heard.push('up'));
  manager.setKeys(['F8']);
  await once(manager, 'failed');
  // One first run and three restarts give four pairs. The script never prints KEY_UP: the manager
  // adds it when a listener closes with its key held.
  expect(heard.join(' ')).toBe('down up down up down up down up');
});

test('the late end of a stopped listener harms neither its successor nor the peace', async () => {
  // On TERM the script lives 0.1 s longer and then ends with code 3, so the first listener closes
  // after the second has taken its hotkey. The short sleeps let the trap run soon.
  const manager = aManager(`trap 'sleep 0.1; exit 3' TERM; echo KEY_DOWN; while :; do sleep 0.02; done`);
  const failed = vi.fn();
  manager.on('failed', failed);
  for (let round = 0; round < 2; round++) {
    const down = once(manager, 'key-down');
    manager.setKeys(['F8']);
    await down;
    if (round === 0) manager.setKeys([]);
  }
  // Long enough for the late end of the first listener to arrive.
  await new Promise((resolve) => setTimeout(resolve, 250));
  const started = vi.fn();
  manager.on('key-down', started);
  // Had that late end removed the successor from the list, this call would start a third listener
  // and a key-down would follow.
  manager.setKeys(['F8']);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([failed.mock.calls, started.mock.calls]).toEqual([[], []]);
});

test('a missing program is told once', () => {
  const manager = aManager(null);
  const unavailable = vi.fn();
  manager.on('unavailable', unavailable);
  // With nothing to watch, the program is not even looked for.
  manager.setKeys([]);
  expect(unavailable).not.toHaveBeenCalled();
  manager.setKeys(['F8']);
  manager.setKeys(['F9']);
  expect(unavailable).toHaveBeenCalledOnce();
});

function nativeKeys(script: string | null) {
  const listeners = aManager(script);
  const watched: string[][] = [];
  const setKeys = listeners.setKeys.bind(listeners);
  // Put in place before NativeKeys is made, so that each list it sets is recorded and still
  // reaches the real method.
  listeners.setKeys = (keys) => {
    watched.push([...keys]);
    setKeys(keys);
  };
  const manager = aHotkeyManager();
  const input = new InputState();
  const resetPushToTalk = vi.fn();
  const interruptPushToTalk = vi.fn();
  new NativeKeys({
    platform: 'linux',
    ...manager,
    listeners,
    input,
    dispatch: { resetPushToTalk, interruptPushToTalk },
    pill: () => manager.pill,
    controlPanel: () => new FakeWindow(2, { path: '/?panel=true' }),
    translate,
    logger: silentLogger,
  });
  return { ...manager, input, watched, resetPushToTalk, interruptPushToTalk };
}

test('the held hotkey is watched, and nothing while a hotkey is chosen', async () => {
  const { hotkeys, input, watched } = nativeKeys(`echo KEY_DOWN; echo KEY_UP; ${STAY}`);
  const press = vi.fn();
  await hotkeys.updateHotkey('F8', press);
  await hotkeys.chooseActivationMode('push');
  input.change({ capturingHotkey: true });
  input.change({ capturingHotkey: false });
  // The last two lists come from the capture: its start empties the list and its end brings F8
  // back.
  expect(watched).toEqual([[], ['F8'], [], ['F8']]);
  await vi.waitFor(() =>
    expect(press.mock.calls.slice(-2)).toEqual([
      ['F8', 'down'],
      ['F8', 'up'],
    ]),
  );
});

test('a recording that binds its cancel key does not end the hold that started it', async () => {
  const { hotkeys, resetPushToTalk } = nativeKeys(STAY);
  await hotkeys.registerSlot('cancel', 'Escape', () => undefined);
  // Binding Escape changes the hotkeys in the middle of a hold. A reset here would cut off the
  // recording that the held key began.
  expect(resetPushToTalk).not.toHaveBeenCalled();
});

test.each([
  ['the program', null, []],
  ['permission', 'echo NO_PERMISSION', [['onLinuxPttPermissionDenied'], ['onLinuxPttPermissionDenied']]],
])('without %s the hotkey toggles from then on, and the windows are told', async (_, script, told) => {
  const { hotkeys, push, settings } = nativeKeys(script);
  await hotkeys.updateHotkey('F8', () => undefined);
  await hotkeys.chooseActivationMode('push');
  push.sent.length = 0;
  await vi.waitFor(() => expect(hotkeys.activationMode).toBe('tap'));
  expect(settings.activationMode).toBe('tap');
  // The denial is told to two windows, the pill and the control panel. A missing program brings
  // only the changed setting.
  expect(push.sent).toEqual([...told, ['onSettingUpdated', { key: 'activationMode', value: 'tap' }]]);
});

// In tap mode the down of a chord waits for the release, since a longer shortcut may still come;
// KEY_JOINED then cancels it and only the up is left. In push mode the down has to act at once, so
// the joined key interrupts what has begun.
test.each<[string, ActivationMode, string, string[], string[]]>([
  ['a tapped chord acts when it is let go', 'tap', 'KEY_DOWN KEY_UP', ['down', 'up'], []],
  ['a longer shortcut is no tapped chord', 'tap', 'KEY_DOWN KEY_JOINED KEY_UP', ['up'], ['Control+Alt']],
  [
    'a longer shortcut ends a held chord',
    'push',
    'KEY_DOWN KEY_JOINED KEY_UP',
    ['down', 'up'],
    ['Control+Alt'],
  ],
])('%s', async (_, mode, lines, phases, interrupted) => {
  // The pause lets the hotkey be set before the first line. The shell splits the unquoted words,
  // and printf puts each on a line of its own.
  const { hotkeys, interruptPushToTalk } = nativeKeys(`sleep 0.1; printf '%s\\n' ${lines}; ${STAY}`);
  await hotkeys.chooseActivationMode(mode);
  const press = vi.fn();
  await hotkeys.updateHotkey('Control+Alt', press);
  await vi.waitFor(() => expect(press.mock.calls.at(-1)?.[1]).toBe('up'));
  expect(press.mock.calls.map(([, phase]) => phase)).toEqual(phases);
  expect(interruptPushToTalk.mock.calls.flat()).toEqual(interrupted);
});

test('a logout, at which the display ends first, takes nobody from holding to tapping', async () => {
  // READY shows that the listener had its keys, so the denial after it does not count as a desktop
  // that refuses them. Without READY the same line changes the mode to tap.
  const { hotkeys, push } = nativeKeys('echo READY; sleep 0.1; echo NO_PERMISSION');
  await hotkeys.updateHotkey('F8', () => undefined);
  await hotkeys.chooseActivationMode('push');
  push.sent.length = 0;
  // Outlasts the script's pause of 0.1 s, so the denial has come by the time that nothing is found
  // changed.
  await delay(400);
  expect([hotkeys.activationMode, push.sent]).toEqual(['push', []]);
});

/*
 * Runs the KDE shortcuts on a virtual desktop, where xdotool presses the keys and a second bus
 * connection acts as another program. One manager is shared by most tests, so a slot bound in one
 * stays bound until it is unregistered or bound again. What needs Wayland or a crash gets a
 * manager of its own, the latter in a separate process that can be killed. The last table checks
 * the key numbers alone, without the desktop.
 */
import { spawn } from 'node:child_process';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../../tests/desktop/virtualDesktop.ts';
import { delay } from '../../../shared/async/delay.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { SessionBus } from '../../../shell/index.ts';
import { openDesktopShortcuts } from '../desktop/openDesktop.ts';
import type { DesktopShortcuts } from '../desktopShortcuts.ts';
import { convertToQtKeyCode, readQtKeyCode } from './qtKeyCode.ts';

/**
 * holdCancelKeys does nothing outside Wayland, and from version 6 on releases are expected from
 * the first press.
 */
const PLASMA_ON_WAYLAND = {
  XDG_CURRENT_DESKTOP: 'KDE',
  XDG_SESSION_TYPE: 'wayland',
  KDE_SESSION_VERSION: '6',
};

let desktop: VirtualDesktop;
let kde: DesktopShortcuts;
/** Another program. */
let other: SessionBus;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  const environment = { ...desktop.env, XDG_CURRENT_DESKTOP: 'KDE' };
  const needs = { platform: 'linux', environment, translate: String, logger: silentLogger } as const;
  kde = (await openDesktopShortcuts(needs)).shortcuts as DesktopShortcuts;
  other = (await SessionBus.connect({ address: desktop.env.DBUS_SESSION_BUS_ADDRESS })) as SessionBus;
});
afterAll(async () => {
  // If the setup broke off halfway, some of these were never assigned.
  other?.stop();
  await kde?.close();
  await desktop?.stop();
});

/**
 * Dictation needs at least 150 ms here: bridgeSlip holds back a shorter press and may tell a slip
 * instead of an up.
 */
async function hold(keys: string, milliseconds: number): Promise<void> {
  await desktop.run('xdotool', ['keydown', keys]);
  await delay(milliseconds);
  await desktop.run('xdotool', ['keyup', keys]);
}
/**
 * KDE reports the slot and not the key, so the manager passes undefined for the hotkey.
 */
const DOWN = [undefined, 'down'];
const UP = [undefined, 'up'];

test('tells both ends of a press once, however long the key is held', async () => {
  const press = vi.fn();
  expect(await kde.registerKeybinding('dictation', 'Control+Alt+D', press, 'push')).toBe('bound');
  await hold('ctrl+alt+d', 900);
  await expect.poll(() => press.mock.calls).toEqual([DOWN, UP]);
  await hold('ctrl+alt+d', 200);
  await expect.poll(() => press.mock.calls).toEqual([DOWN, UP, DOWN, UP]);
});

test('tells only the press of a hotkey that is never held, until it is let go of', async () => {
  const press = vi.fn();
  expect(await kde.registerKeybinding('meeting', 'F7', press, 'tap')).toBe('bound');
  // Binding the slot again unregisters F7 first, so of the two keys below only F9 is heard. Its
  // release stays untold because the manager passes on an up for dictation alone.
  expect(await kde.registerKeybinding('meeting', 'F9', press, 'tap')).toBe('bound');
  await desktop.key('F7');
  await desktop.key('F9');
  await expect.poll(() => press.mock.calls).toEqual([DOWN]);
  expect(await kde.unregisterKeybinding('meeting')).toBe(true);
  await desktop.key('F9');
  // A call that must not come cannot be polled for, so this gives it time to show up.
  await delay(100);
  expect(press.mock.calls).toEqual([DOWN]);
});

const call = (member: string, signature: string, ...body: unknown[]) =>
  other.call({
    destination: 'org.kde.kglobalaccel',
    path: '/kglobalaccel',
    interface: 'org.kde.KGlobalAccel',
    member,
    signature,
    body,
  });

test('tells which key the user has chosen in KDE’s settings', async () => {
  const changes = vi.fn();
  kde.followChanges?.(changes);
  await kde.registerKeybinding('meeting', 'F7', vi.fn(), 'tap');
  const action = ['orvane', 'meeting', '', ''];
  // The registry answers a foreign change with yourShortcutsChanged. The manager turns the number
  // in it back into a hotkey, which is why the name and not the code is expected.
  await call('setForeignShortcut', 'asai', action, [convertToQtKeyCode('Control+Alt+M')]);
  await expect.poll(() => changes.mock.calls).toEqual([['meeting', 'Control+Alt+M']]);
  await kde.unregisterKeybinding('meeting');
});

test('cancels one recording after the other, though the keys of both are still held', async () => {
  const environment = { ...desktop.env, ...PLASMA_ON_WAYLAND };
  const needs = { platform: 'linux', environment, translate: String, logger: silentLogger } as const;
  const { shortcuts } = await openDesktopShortcuts(needs);
  const told: unknown[] = [];
  await shortcuts?.registerKeybinding('dictation', 'F8', (_key, phase) => told.push(phase), 'push');
  for (const recording of [1, 2]) {
    await shortcuts?.holdCancelKeys?.(['Escape'], () => told.push('cancel'));
    // The pause keeps F8 down for longer than the 150 ms of bridgeSlip, so its release counts as
    // an up.
    await desktop.run('xdotool', ['keydown', 'F8', 'sleep', '0.2', 'keydown', 'Escape']);
    // KDE may report F8 as released once Escape goes down, so the last up can be there already or
    // still be missing. The slice leaves it out: 2 entries in the first round, 5 in the second.
    await expect
      .poll(() => told.slice(0, 3 * recording - 1))
      .toEqual(recording === 1 ? ['down', 'cancel'] : ['down', 'cancel', 'up', 'down', 'cancel']);
    // Escape is still down, and once its slot is gone nobody tells its release. Without the forget
    // in here, the Escape of the second round would pass for a repeat, as it comes within 10
    // seconds.
    await shortcuts?.releaseCancelKeys?.();
    await desktop.run('xdotool', ['keyup', 'Escape', 'keyup', 'F8']);
    await expect.poll(() => told.length).toBe(3 * recording);
  }
  await shortcuts?.close();
});

/** An application that records. */
const RECORD = `
  import { KDEShortcutManager } from '${new URL('./kdeShortcutManager.ts', import.meta.url)}';
  const needs = { platform: 'linux', environment: process.env, translate: String, logger: console };
  const kde = await KDEShortcutManager.open(needs);
  await kde.registerKeybinding('dictation', 'F10', () => undefined, 'tap');
  process.on('SIGUSR2', () => kde.close().then(() => console.log('closed')));
  await kde.holdCancelKeys(['Escape', 'Control+Escape'], () => console.log('cancelled'));
  console.log('recording');`;

/**
 * The application prints its line after both slots are bound, so whoever awaits this can rely on
 * the keys being taken. The comparison is exact: anything else on its standard output fails it.
 */
async function startToRecord() {
  const application = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '--eval', RECORD], {
    env: { ...desktop.env, ...PLASMA_ON_WAYLAND },
  });
  let told = '';
  application.stdout.on('data', (text) => {
    told += text;
  });
  await expect.poll(() => told, { timeout: 20_000 }).toBe('recording\n');
  return { application, told: () => told };
}
const keysOf = async (slot: string) => (await call('shortcut', 'as', ['orvane', slot, '', '']))[0];

test('takes Escape from every program of Wayland while a recording runs, and frees all keys when it breaks off', async () => {
  const { application, told } = await startToRecord();
  // F10 is 0x01000030 + 9. Control adds 0x04000000 to Escape, which makes 0x05000000, and both
  // codes belong to the one cancel slot.
  expect([await keysOf('dictation'), await keysOf('cancel')]).toEqual([
    [0x01000039],
    [0x01000000, 0x05000000],
  ]);
  await desktop.key('ctrl+Escape');
  await expect.poll(told).toBe('recording\ncancelled\n');
  // This leaves no time for close. The pipe to the guarding shell ends without a line, its read
  // fails, and it unregisters every slot.
  application.kill('SIGKILL');
  await expect.poll(async () => [await keysOf('dictation'), await keysOf('cancel')]).toEqual([[], []]);
});

test('leaves the keys to the next run that begins while this one ends', async () => {
  const { application, told } = await startToRecord();
  application.kill('SIGUSR2');
  // By now close has written a line to the guard, whose read succeeds, so it ends without freeing
  // anything.
  await expect.poll(told).toBe('recording\nclosed\n');
  await kde.registerKeybinding('dictation', 'F10', vi.fn(), 'tap');
  application.kill('SIGKILL');
  // Time enough for a guard that still ran to take F10 from the new owner, which has the same
  // component and slot.
  await delay(500);
  expect(await keysOf('dictation')).toEqual([0x01000039]);
});

test('leaves a key with the program that has it', async () => {
  const action = ['player', 'pause', 'Player', 'Pause'];
  await call('doRegister', 'as', action);
  // The 2 is the SET_PRESENT of the manager: it puts this key in place of any that the registry
  // remembers.
  await call('setShortcut', 'asaiu', action, [convertToQtKeyCode('F6')], 2);
  expect(await kde.registerKeybinding('translation', 'F6', vi.fn(), 'tap')).toBe('conflict');
  expect((await call('shortcut', 'as', action))[0]).toEqual([convertToQtKeyCode('F6')]);
});

// Modifiers alone bind only for a tap on Wayland from version 6 on. The function keys end at F12.
test.each([
  ['Control+Super', 'modifier-only'],
  ['Control+F13', 'unavailable'],
])('cannot bind %s here', async (hotkey, outcome) => {
  expect(await kde.registerKeybinding('voiceAgent', hotkey, vi.fn(), 'tap')).toBe(outcome);
});

// Letters count as upper case, so r gives 0x52 and ü gives 0xdc. The upper case of ß has two
// letters, so it keeps its own 0xdf. The last two are refused although they are keys.
test.each([
  ['Control+Shift+Space', 0x06000020],
  ['Alt+r', 0x08000052],
  ['Super+ArrowUp', 0x11000013],
  ['Enter', 0x01000005],
  ['Return', 0x01000004],
  ['F12', 0x0100003b],
  ['Control+ü', 0x040000dc],
  ['Control+#', 0x04000023],
  ['Control+ß', 0x040000df],
  ["Control+'", 0x04000027],
  ['Control+Super', 0x14000000],
  ['PrintScreen', null],
  ['Esc', null],
])('the code of %s', (hotkey, code) => {
  expect(convertToQtKeyCode(hotkey)).toBe(code);
  // Codes are compared instead of names, since a hotkey may come back in another spelling.
  if (code) expect(convertToQtKeyCode(readQtKeyCode(code) ?? '')).toBe(code);
});

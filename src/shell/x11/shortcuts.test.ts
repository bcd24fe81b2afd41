import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { XServer } from './server.ts';
import { X11Shortcuts } from './shortcuts.ts';

let desktop: VirtualDesktop;
let server: XServer;
let otherServer: XServer;
const nothing = () => undefined;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
  [server, otherServer] = await Promise.all([XServer.connect(), XServer.connect()]);
});
afterAll(async () => {
  server?.stop();
  otherServer?.stop();
  await desktop?.stop();
});

it('tells a press and its release once each, however long the key is held', async () => {
  const shortcuts = new X11Shortcuts(server);
  const events: string[] = [];
  const note = (name: string) => () => void events.push(name);
  expect(await shortcuts.register('Control+f8', note('down'), note('up'))).toBe(true);
  await desktop.run('xdotool', [
    'keydown',
    'ctrl',
    'keydown',
    'F8',
    'sleep',
    '0.8',
    'keyup',
    'F8',
    'keyup',
    'ctrl',
  ]);
  await desktop.key('F8');
  await vi.waitFor(() => expect(events).toEqual(['down', 'up']));
  shortcuts.unregisterAll();
});

it('tells a second press from a repeat, also when it hears of both late', async () => {
  const shortcuts = new X11Shortcuts(server);
  const events: string[] = [];
  await shortcuts.register(
    'F6',
    () => events.push('down'),
    () => events.push('up'),
  );
  const twice = ['sleep', '0.2', 'key', 'F6', 'sleep', '0.1', 'keydown', 'F6', 'sleep', '0.6', 'keyup', 'F6'];
  const pressing = desktop.run('xdotool', twice);
  const busyMs = 500;
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, busyMs);
  await pressing;
  await vi.waitFor(() => expect(events).toEqual(['down', 'up', 'down', 'up']));
  shortcuts.unregisterAll();
});

it('leaves a key to the program that has it, until that lets it go', async () => {
  const [ours, theirs] = [new X11Shortcuts(server), new X11Shortcuts(otherServer)];
  expect(await theirs.register('Super+Escape', nothing)).toBe(true);
  expect(await ours.register('Super+Esc', nothing)).toBe(false);
  expect([ours, theirs].map((shortcuts) => shortcuts.isRegistered('super+esc'))).toEqual([false, true]);
  theirs.unregister('Super+Esc');
  await otherServer.sync();
  expect(await ours.register('Super+Esc', nothing)).toBe(true);
});

it('keeps nothing of a key that was let go while the server was still asked for it', async () => {
  const shortcuts = new X11Shortcuts(server);
  const registered = shortcuts.register('F7', nothing);
  shortcuts.unregister('F7');
  expect(await registered).toBe(false);
  expect(await new X11Shortcuts(otherServer).register('F7', nothing)).toBe(true);
});

it('follows a letter to its place in another layout, and keeps the place where there is no such letter', async () => {
  const shortcuts = new X11Shortcuts(server);
  const pressed = vi.fn();
  const press = async (keycode: number) => {
    await desktop.run('xdotool', ['keydown', 'Control_L', 'key', String(keycode), 'keyup', 'Control_L']);
    await server.sync();
  };
  const [y, z] = [29, 52]; // on an American keyboard
  await desktop.run('setxkbmap', ['us']);
  expect(await shortcuts.register('Control+Y', pressed)).toBe(true);
  await desktop.run('setxkbmap', ['de']);
  await vi.waitFor(async () => {
    await press(z);
    expect(pressed).toHaveBeenCalled();
  });
  await desktop.run('setxkbmap', ['ru']);
  pressed.mockClear();
  await vi.waitFor(async () => {
    await press(z);
    expect(pressed).toHaveBeenCalled();
  });
  await desktop.run('setxkbmap', ['us']);
  pressed.mockClear();
  await vi.waitFor(async () => {
    await press(y);
    expect(pressed).toHaveBeenCalled();
  });
  shortcuts.unregisterAll();
});

it('binds a letter that few alphabets have', async () => {
  const pressed = vi.fn();
  await desktop.run('setxkbmap', ['cz']);
  const shortcuts = new X11Shortcuts(server);
  expect(await shortcuts.register('Control+Š', pressed)).toBe(true);
  await desktop.run('xdotool', ['key', 'ctrl+scaron']);
  await vi.waitFor(() => expect(pressed).toHaveBeenCalledOnce());
  shortcuts.unregisterAll();
  await desktop.run('setxkbmap', ['us']);
});

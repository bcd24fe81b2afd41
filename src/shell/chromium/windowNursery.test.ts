import { afterAll, beforeAll, expect, it } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { eventMask, XServer } from '../x11/server.ts';
import { WindowNursery } from './windowNursery.ts';

let desktop: VirtualDesktop;
beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
});
afterAll(() => desktop?.stop());

it('leaves a window to the window manager that the browser has asked it for', async () => {
  const [server, browser] = await Promise.all([XServer.connect(), XServer.connect()]);
  const [check = 0] = await server.numbers(server.root, '_NET_SUPPORTING_WM_CHECK');
  const manager = await server.processOf(check);
  if (!manager) throw new Error('The desktop has no window manager');
  const nursery = new WindowNursery(server, process.pid, {});
  const found = nursery.next('window-1');
  await server.numbers(server.root, '_NET_SUPPORTING_WM_CHECK'); // by its answer, it hears of new windows

  process.kill(manager, 'SIGSTOP'); // busy
  const window = browser.x.AllocID();
  browser.x.CreateWindow(window, browser.root, 0, 0, 400, 300, 0, 0, 1, 0, {});
  browser.setText(window, 'WM_CLASS', 'STRING', 'app_window-1\0Browser\0');
  browser.setNumbers(window, '_NET_WM_USER_TIME', 'CARDINAL', [1]);
  browser.x.MapWindow(window);
  const describe = () => desktop.run('xwininfo', ['-id', String(window), '-stats', '-shape']);
  await expect.poll(describe).toContain('Window shape extents:  0x0');
  expect(await describe()).toContain('Override Redirect State: no');
  process.kill(manager, 'SIGCONT');

  // Else it tells a screen reader that this is the window in front, also when it is gone
  const withoutFocus: number[] = [];
  browser.listen('FocusOut', ({ wid }) => withoutFocus.push(wid));
  expect(await found).toBe(window);
  await expect.poll(() => withoutFocus).toEqual([window]);
  nursery.stop();
  server.stop();
  browser.stop();
});

it('keeps a window from a manager that would crash over the loss of one', async () => {
  const [server, browser] = await Promise.all([XServer.connect(), XServer.connect()]);
  const nursery = new WindowNursery(server, process.pid, { crashesOverTakenWindows: true });
  const found = nursery.next('window-1');
  await server.sync(); // it hears of new windows
  const managed: number[] = [];
  browser.watchRoot(eventMask.SubstructureNotify);
  browser.listen('MapNotify', ({ wid }) => managed.push(wid));

  const window = browser.x.AllocID();
  browser.x.CreateWindow(window, browser.root, 0, 0, 400, 300, 0, 0, 1, 0, {});
  browser.setText(window, 'WM_CLASS', 'STRING', 'app_window-1\0Browser\0');
  const describe = () => desktop.run('xwininfo', ['-id', String(window), '-stats', '-tree']);
  const inRoot = /Parent window id: .*root window/;
  await expect.poll(describe).not.toMatch(inRoot);
  expect(await describe()).toContain('Override Redirect State: no');
  browser.x.MapWindow(window);
  expect(await found).toBe(window);
  await expect.poll(describe).toMatch(inRoot);
  expect(managed).toEqual([]);
  nursery.stop();
  server.stop();
  browser.stop();
});

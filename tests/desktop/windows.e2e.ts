import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { WindowManager } from '../../src/service/windows/windowManager.ts';
import { getLinuxSessionInfo } from '../../src/shared/linuxSession.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { createShell } from '../../src/shell/chromium/createShell.ts';
import type { Point, Shell } from '../../src/shell/index.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const PAGE = `<!doctype html><body style="margin: 0">
  <button onclick="window.clicks = 1 + (window.clicks ?? 0)"
    style="position: fixed; right: 12px; bottom: 12px; width: 40px; height: 40px; background: red"></button>`;
/** Where the pill stands in its window. */
const ON_PILL = { x: 176, y: 88 };
const BESIDE_PILL = { x: 20, y: 20 };

let desktop: VirtualDesktop;
let shell: Shell;
let windows: WindowManager;

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  desktop.enter();
  const created = await createShell(
    {
      userData: join(desktop.home, 'data'),
      origin: 'https://app.orvane.localhost',
      serve: () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: PAGE }),
    },
    [],
  );
  if (!created) throw new Error('Another instance runs on this desktop');
  shell = created;
  windows = new WindowManager({
    shell,
    userData: desktop.home,
    desktop: { platform: 'linux', session: getLinuxSessionInfo({}) },
    target: { lastTargetPid: null, getTargetWindowBounds: async () => null },
    push: { broadcastToWindows: () => undefined, to: () => undefined },
    translate: (key) => key,
    logger: silentLogger,
  });
  desktop.start('sh', ['-c', 'xev -geometry 900x500+650+350 -event button > "$HOME/clicks"']);
  await desktop.window('Event Tester');
  await windows.pill.createMainWindow();
  await desktop.window('orvane-pill');
});
afterAll(async () => {
  await shell?.quit();
  await desktop?.stop();
});

const pill = () => {
  const { window } = windows.pill;
  if (!window) throw new Error('There is no pill');
  return window;
};
const point = ({ x, y }: Point) => {
  const corner = pill().getBounds();
  return desktop.run('xdotool', ['mousemove', `${corner.x + x}`, `${corner.y + y}`]);
};
const clicksBeneath = () =>
  readFileSync(join(desktop.home, 'clicks'), 'utf8').split('ButtonPress event').length - 1;
const clicksOnPill = () => pill().evaluate<number>('window.clicks ?? 0');

it('lets clicks beside the pill through, and takes those on it without taking the focus', async () => {
  const region = { viewportWidth: 208, viewportHeight: 120, x: 156, y: 68, width: 40, height: 40 };
  expect(windows.pill.setMainWindowInputRegion(region)).toBe(true);
  await point(BESIDE_PILL);
  await desktop.run('xdotool', ['click', '1']);
  await expect.poll(clicksBeneath).toBe(1);
  await point(ON_PILL);
  await desktop.run('xdotool', ['click', '1']);
  await expect.poll(clicksOnPill).toBe(1);
  expect(clicksBeneath()).toBe(1);
  expect(await desktop.run('xdotool', ['getwindowfocus', 'getwindowname'])).toBe('Event Tester\n');
});

it('follows the pointer while the button is down, and grows and shrinks where it was dropped', async () => {
  const { placement } = windows.pill;
  const start = pill().getBounds();
  await point(ON_PILL);
  await desktop.run('xdotool', ['mousedown', '1']);
  placement.startWindowDrag();
  await desktop.run('xdotool', ['mousemove_relative', '--sync', '--', '-300', '-200']);
  const dropped = { ...start, x: start.x - 300, y: start.y - 200 };
  await expect.poll(() => pill().getBounds()).toEqual(dropped);
  await desktop.run('xdotool', ['mouseup', '1']);
  await placement.resizeMainWindow('WITH_TOAST');
  const grown = { x: dropped.x - 192, y: dropped.y - 380, width: 400, height: 500 };
  await expect.poll(() => pill().getBounds()).toEqual(grown);
  await placement.resizeMainWindow('BASE');
  await expect
    .poll(() => desktop.run('xwininfo', ['-id', `${pill().nativeId}`]))
    .toContain(`Absolute upper-left X:  ${dropped.x}\n  Absolute upper-left Y:  ${dropped.y}`);
  await point(BESIDE_PILL);
  await desktop.run('xdotool', ['click', '1']);
  await expect.poll(clicksBeneath).toBe(2);
});

it('hides the control panel when the desktop closes it, and brings it back', async () => {
  await windows.controlPanel.createControlPanelWindow();
  await windows.controlPanel.setOnboardingWindowMode('restore');
  const panel = windows.controlPanel.window;
  await expect.poll(() => panel?.focused).toBe(true);
  await desktop.key('alt+F4');
  await expect.poll(() => panel?.visible).toBe(false);
  await windows.controlPanel.createControlPanelWindow();
  expect(panel).toMatchObject({ visible: true, destroyed: false });
});

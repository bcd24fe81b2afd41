import { expect, it, onTestFinished } from 'vitest';
import { startVirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import type { DesktopWay } from '../desktops/desktopWay.ts';
import { wlroots } from '../desktops/wlroots.ts';
import type { Rect } from '../index.ts';
import { DesktopWindow } from './desktopWindow.ts';
import { XServer } from './server.ts';

const [LARGE, SMALL] = [
  { x: 200, y: 50, width: 1200, height: 800 },
  { x: 560, y: 138, width: 480, height: 624 },
];

async function open(bounds: Rect, way?: DesktopWay) {
  const desktop = await startVirtualDesktop({ compositor: false });
  onTestFinished(() => desktop.stop());
  desktop.enter();
  const server = await XServer.connect();
  onTestFinished(() => server.stop());
  const id = server.x.AllocID();
  server.x.CreateWindow(id, server.root, 0, 0, 1, 1, 0, 0, 1, 0, {});
  const window = await DesktopWindow.adopt(server, id, bounds, way);
  onTestFinished(() => window.stop());
  await server.sync();
  return { desktop, server, window };
}

it('keeps the bounds that it was given last when a busy machine hears late of those before', async () => {
  const { window } = await open(LARGE);

  const moved = [window.setBounds(LARGE), window.setBounds(SMALL)];
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300);
  await Promise.all(moved);
  expect(window.bounds).toEqual(SMALL);
});

it('takes the pointer as a whole, also in a frame that has kept what it was told before the window grew', async () => {
  const { desktop, server, window } = await open(SMALL);
  const frame = server.x.AllocID();
  const { x, y, width, height } = LARGE;
  server.x.CreateWindow(frame, server.root, x, y, width, height, 0, 0, 1, 0, { overrideRedirect: true });
  server.x.MapWindow(frame);
  window.setInputRegion(null);
  const shape = await server.extension('shape');
  const [replace, input] = [0, 2];
  shape.Combine(replace, input, input, frame, 0, 0, window.id);
  await server.sync();
  const corner = [x + width - 1, y + height - 1].map(String);
  expect(await desktop.run('xdotool', ['mousemove', ...corner, 'getmouselocation'])).toContain(
    `window:${frame}`,
  );
});

it('appears once more where the desktop has overlooked it', async () => {
  const { server, window } = await open(SMALL, wlroots);
  window.float(wlroots.floating);
  window.setFocusable(false);
  const appearances: number[] = [];
  const list = (listed: number[]) => server.setNumbers(server.root, '_NET_CLIENT_LIST', 'WINDOW', listed);
  server.listen('MapNotify', ({ wid }) => {
    if (wid === window.id && appearances.push(wid) > 1) list([wid]);
  });
  // A busy one says late that it has let go of it
  list([window.id]);
  setTimeout(list, 100, []);
  await window.show();
  expect(appearances).toHaveLength(2);
});

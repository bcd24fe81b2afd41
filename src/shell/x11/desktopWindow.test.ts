import { expect, it, onTestFinished } from 'vitest';
import { startVirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { DesktopWindow } from './desktopWindow.ts';
import { XServer } from './server.ts';

const [LARGE, SMALL] = [
  { x: 200, y: 50, width: 1200, height: 800 },
  { x: 560, y: 138, width: 480, height: 624 },
];

it('keeps the bounds that it was given last when a busy machine hears late of those before', async () => {
  const desktop = await startVirtualDesktop({ compositor: false });
  onTestFinished(() => desktop.stop());
  desktop.enter();
  const server = await XServer.connect();
  onTestFinished(() => server.stop());
  const id = server.x.AllocID();
  server.x.CreateWindow(id, server.root, 0, 0, 1, 1, 0, 0, 1, 0, {});
  const window = await DesktopWindow.adopt(server, id, LARGE);
  onTestFinished(() => window.stop());
  await server.sync();

  const moved = [window.setBounds(LARGE), window.setBounds(SMALL)];
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300);
  await Promise.all(moved);
  expect(window.bounds).toEqual(SMALL);
});

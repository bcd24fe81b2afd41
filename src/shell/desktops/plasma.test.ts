import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { plasmaOnX11 } from './plasma.ts';

let desktop: VirtualDesktop;
beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
});
afterAll(() => desktop?.stop());

it('hears from KWin itself that its effects stop for a game', async () => {
  const tell = vi.fn();
  const stop = await plasmaOnX11.followEffects?.(tell);
  const signal = 'org.kde.kwin.Compositing.compositingToggled';
  await desktop.run('dbus-send', ['--session', '/Compositor', signal, 'boolean:false']);
  await expect.poll(() => tell.mock.calls).toEqual([[false]]);
  stop?.();
});

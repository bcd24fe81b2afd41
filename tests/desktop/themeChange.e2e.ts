// Cinnamon's window manager takes a window over anew whenever that asks for a frame, and paints nothing meanwhile.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { SessionBus } from '../../src/shell/freedesktop/sessionBus.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const FRAMELESS = /_MOTIF_WM_HINTS\(_MOTIF_WM_HINTS\) = 0x2, 0x0, 0x0,/;
let desktop: VirtualDesktop;
let orvane: Orvane;
let portal: SessionBus | null;

const setTheme = (name: string) =>
  writeFile(join(desktop.home, '.xsettingsd'), `Net/ThemeName "${name}"\n`).then(() =>
    desktop.run('sh', ['-c', 'pkill -HUP -x -P "$1" xsettingsd || true', 'sh', `${process.pid}`]),
  );
/** Each line is one time that the window manager has taken a window over or let it go. */
const takeovers = async (seconds: number) => {
  const spy = `timeout ${seconds} xprop -spy -root _NET_CLIENT_LIST || true`;
  return (await desktop.run('sh', ['-c', spy])).trim().split('\n').length - 1;
};

/** As on Xfce and MATE, which say what they want by the theme alone. */
async function startPortalWithoutColours(): Promise<SessionBus | null> {
  const bus = await SessionBus.connect({ address: desktop.env.DBUS_SESSION_BUS_ADDRESS ?? '' });
  bus?.serve('/org/freedesktop/portal/desktop', {
    interface: 'org.freedesktop.portal.Settings',
    properties: {},
    methods: { Read: { answers: 'v', run: () => [bus.variant('v', bus.variant('u', 0))] } },
  });
  await bus?.requestName('org.freedesktop.portal.Desktop');
  return bus;
}

beforeAll(async () => {
  desktop = await startVirtualDesktop({ windowManager: 'muffin', compositor: false });
  desktop.env.XDG_CURRENT_DESKTOP = 'X-Cinnamon';
  portal = await startPortalWithoutColours();
  await setTheme('Adwaita');
  desktop.start('xsettingsd');
  orvane = await launchOrvane(desktop, { panel: true });
});
afterAll(async () => {
  await orvane?.quit();
  portal?.stop();
  await desktop?.stop();
});

it('follows the theme with bare windows and a living desktop', async () => {
  const panel = await desktop.window('orvane-control-panel');
  const page = await orvane.window('control-panel');
  const isDark = () => page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches);
  expect(await isDark()).toBe(false);
  for (const theme of ['Adwaita-dark', 'Adwaita']) {
    await setTheme(theme);
    await expect.poll(isDark).toBe(theme === 'Adwaita-dark');
    expect(await takeovers(3)).toBeLessThan(30);
    expect(await desktop.run('xprop', ['-id', panel, '_MOTIF_WM_HINTS'])).toMatch(FRAMELESS);
  }
});

import { once } from 'node:events';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { createShell } from '../chromium/createShell.ts';
import type { Shell } from '../index.ts';

const BOUNDS = { x: 300, y: 200, width: 200, height: 100 };

let desktop: VirtualDesktop;
let shell: Shell;

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  desktop.enter();
  // Its programs of X11 then float as they do on GNOME
  Object.assign(process.env, { XDG_SESSION_TYPE: 'wayland', XDG_CURRENT_DESKTOP: 'GNOME' });
  const serve = () => ({ status: 200, headers: { 'content-type': 'text/html' }, body: '<input autofocus>' });
  const options = { userData: join(desktop.home, 'data'), origin: 'https://app.orvane.localhost', serve };
  shell = (await createShell(options, [])) as Shell;
});
afterAll(async () => {
  await shell?.quit();
  await desktop?.stop();
});

it('is nobody’s window but ours, until it takes the keyboard', async () => {
  const pill = await shell.open({
    path: '/',
    bounds: BOUNDS,
    transparent: true,
    focusable: false,
    level: 'screen-saver',
    allWorkspaces: true,
  });
  await once(pill, 'loaded');
  const facts = async () => {
    const told = await desktop.run('xwininfo', ['-id', `${pill.nativeId}`, '-all']);
    return [/Override Redirect State: (\w+)/.exec(told)?.[1], told.includes('IsViewable'), pill.focused];
  };
  await pill.showInactive();
  await vi.waitFor(async () => expect(await facts()).toEqual(['yes', true, false]));
  const larger = { x: 100, y: 50, width: 400, height: 250 };
  await pill.setBounds(larger);
  await vi.waitFor(async () => expect(await facts()).toEqual(['yes', true, false]));

  pill.setFocusable(true);
  pill.focus();
  await vi.waitFor(async () => expect(await facts()).toEqual(['no', true, true]));
  await vi.waitFor(async () => expect(await pill.evaluate('document.hasFocus()')).toBe(true));
  await desktop.key('a');
  await vi.waitFor(async () =>
    expect(await pill.evaluate('document.querySelector("input").value')).toBe('a'),
  );
  pill.blur();
  await vi.waitFor(async () => expect(await facts()).toEqual(['no', true, false]));
  pill.setFocusable(false);
  await vi.waitFor(async () => expect(await facts()).toEqual(['yes', true, false]));
  expect(pill.getBounds()).toEqual(larger);
  await pill.hide();
  await vi.waitFor(async () => expect(await facts()).toEqual(['yes', false, false]));
  pill.destroy();
});

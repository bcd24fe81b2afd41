import { once } from 'node:events';
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../../tests/desktop/virtualDesktop.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { followGnomeLock } from './followGnomeLock.ts';

let desktop: VirtualDesktop;
/** Stands for GNOME and for the session manager, which has the system's bus elsewhere. */
let bus: MessageBus;
let isLocked = false;

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  bus = sessionBus({ busAddress: desktop.env.DBUS_SESSION_BUS_ADDRESS as string });
  await once(bus, 'connect');
  bus.addMethodHandler((message) => {
    if (message.member !== 'Get' || message.body[1] !== 'LockedHint') return false;
    bus.send(Message.newMethodReturn(message, 'v', [new Variant('b', isLocked)]));
    return true;
  });
  await bus.requestName('org.freedesktop.login1', 0);
});
afterAll(async () => {
  bus?.disconnect();
  await desktop?.stop();
});

test('a screen that is only dark is not locked, until it is', async () => {
  const heard: boolean[] = [];
  const DBUS_SYSTEM_BUS_ADDRESS = desktop.env.DBUS_SESSION_BUS_ADDRESS;
  const environment = { ...desktop.env, DBUS_SYSTEM_BUS_ADDRESS };
  const needs = { platform: 'linux', environment, translate: String, logger: silentLogger } as const;
  const stop = followGnomeLock(needs, (locked) => heard.push(locked));
  const darken = (isDark: boolean) =>
    bus.send(
      Message.newSignal('/org/gnome/ScreenSaver', 'org.gnome.ScreenSaver', 'ActiveChanged', 'b', [isDark]),
    );
  // It may not listen yet
  await expect
    .poll(() => {
      darken(true);
      return heard.length;
    })
    .toBeGreaterThan(0);
  expect(heard).not.toContain(true);
  isLocked = true;
  const session = '/org/freedesktop/login1/session/_31';
  const changed = ['org.freedesktop.login1.Session', { LockedHint: new Variant('b', true) }, []];
  bus.send(
    Message.newSignal(session, 'org.freedesktop.DBus.Properties', 'PropertiesChanged', 'sa{sv}as', changed),
  );
  await expect.poll(() => heard.at(-1)).toBe(true);
  darken(false);
  await expect.poll(() => heard.at(-1)).toBe(false);
  stop();
});

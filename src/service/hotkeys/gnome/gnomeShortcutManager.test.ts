import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Message, type MessageBus, sessionBus, Variant } from '@jellybrick/dbus-next';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../../tests/desktop/virtualDesktop.ts';
import { delay } from '../../../shared/async/delay.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { SessionBus } from '../../../shell/index.ts';
import { openDesktopShortcuts } from '../desktop/openDesktop.ts';
import type { DesktopShortcuts } from '../desktopShortcuts.ts';
import { GnomeKeybindings } from './gnomeKeybindings.ts';

const SETTINGS = 'org.gnome.settings-daemon.plugins.media-keys';
const FOLDER = '/org/gnome/settings-daemon/plugins/media-keys/custom-keybindings';
const BACKEND = 'org.freedesktop.impl.portal.desktop.test';
const GLOBAL_SHORTCUTS_INTERFACE = 'org.freedesktop.impl.portal.GlobalShortcuts';
const AGREED_SCHEMA = 'org.gnome.settings-daemon.global-shortcuts.application';
const AGREED = `${AGREED_SCHEMA}:/org/gnome/settings-daemon/global-shortcuts/ai.marrowfin.Orvane/`;
const THEIRS = `${FOLDER}/custom0/`;
/** On a slow disk, and what GNOME needs on a busy machine to give back a keybinding's keys. */
const [WRITE_MS, LET_GO_MS] = [100, 200];

let desktop: VirtualDesktop;
let portal: MessageBus;
let settings: SessionBus | null;
/** What the user answers when the portal asks: 0 agrees, 1 refuses. */
let answer = 0;
let session = '';
/** The keys of each session. */
let bound: string[][] = [];
/** When a keybinding was last added or removed: GNOME takes and gives back its keys a moment later. */
let listedAt = 0;
/** For how long that was past when the portal was asked for keys. */
let restedMs = 0;
/** Keys that the user has given a shortcut in place of those that it asks for. */
const chosen = new Map<string, string>();
let gnome: DesktopShortcuts;

/** Stands for the part of a desktop that asks its user and grabs the keys. The portal before it is the real one. */
function serveShortcuts(message: Message): boolean {
  const { member, body, interface: of } = message;
  const reply = (signature: string, values: unknown[]) => {
    portal.send(Message.newMethodReturn(message, signature, values));
    return true;
  };
  if (member === 'GetAll') return reply('a{sv}', [{ version: new Variant('u', 1) }]);
  if (of !== GLOBAL_SHORTCUTS_INTERFACE) return false;
  if (member === 'CreateSession') {
    session = String(body[1]);
    return reply('ua{sv}', [0, {}]);
  }
  if (member !== 'BindShortcuts') return false;
  restedMs = performance.now() - listedAt;
  const shortcuts = body[2] as Array<[string, Record<string, Variant>]>;
  const triggers = shortcuts.map(([id, { preferred_trigger }]) => [id, String(preferred_trigger?.value)]);
  bound.push(triggers.map((pair) => pair.join(' ')).sort());
  // GNOME answers before it has written that down
  if (answer === 0) void delay(WRITE_MS).then(() => keepAgreed(triggers));
  return reply('ua{sv}', [answer, { shortcuts: new Variant('a(sa{sv})', shortcuts) }]);
}

/** As GNOME remembers them. */
function keepAgreed(triggers: string[][]): Promise<string> {
  const entries = triggers.map(([id = '', trigger = '']) => {
    const keys = chosen.get(id) ?? trigger.replace('CTRL+', '<Control>');
    return `('${id}', {'description': <'Dictation'>, 'shortcuts': <['${keys}']>})`;
  });
  return desktop.run('gsettings', ['set', AGREED, 'shortcuts', `[${entries.join()}]`]);
}
const signal = (member: string, shortcut = 'dictation-F8', from = session) =>
  portal.send(
    Message.newSignal('/org/freedesktop/portal/desktop', GLOBAL_SHORTCUTS_INTERFACE, member, 'osta{sv}', [
      from,
      shortcut,
      1n,
      {},
    ]),
  );

async function openGnome(environment = desktop.env): Promise<DesktopShortcuts> {
  const needs = { platform: 'linux', environment, translate: String, logger: silentLogger } as const;
  return (await openDesktopShortcuts(needs)).shortcuts as DesktopShortcuts;
}

const portalOwner = () =>
  desktop.run('dbus-send', [
    '--print-reply',
    '--dest=org.freedesktop.DBus',
    '/',
    'org.freedesktop.DBus.NameHasOwner',
    'string:org.freedesktop.portal.Desktop',
  ]);
const get = async (path: string, key: string) =>
  (await desktop.run('gsettings', ['get', `${SETTINGS}.custom-keybinding:${path}`, key])).trim();
const list = async () => (await desktop.run('gsettings', ['get', SETTINGS, 'custom-keybindings'])).trim();

beforeAll(async () => {
  desktop = await startVirtualDesktop({ compositor: false });
  const portals = join(desktop.home, 'portals');
  await mkdir(portals);
  await writeFile(
    join(portals, 'agreed.gschema.xml'),
    `<schemalist><schema id="${AGREED_SCHEMA}"><key name="shortcuts" type="a(sa{sv})"><default>[]</default></key></schema></schemalist>`,
  );
  await desktop.run('glib-compile-schemas', [portals]);
  await writeFile(
    join(portals, 'test.portal'),
    `[portal]\nDBusName=${BACKEND}\nInterfaces=${GLOBAL_SHORTCUTS_INTERFACE}\nUseIn=GNOME\n`,
  );
  Object.assign(desktop.env, { XDG_CURRENT_DESKTOP: 'ubuntu:GNOME', XDG_DESKTOP_PORTAL_DIR: portals });
  desktop.env.GSETTINGS_SCHEMA_DIR = portals;
  portal = sessionBus({ busAddress: desktop.env.DBUS_SESSION_BUS_ADDRESS as string });
  await once(portal, 'connect');
  portal.addMethodHandler(serveShortcuts);
  await portal.requestName(BACKEND, 0);
  settings = await SessionBus.connect({ address: desktop.env.DBUS_SESSION_BUS_ADDRESS as string });
  await settings?.listen('ca.desrt.dconf.Writer', 'Notify', ({ body }) => {
    if (body[0] === FOLDER) listedAt = performance.now();
  });
  desktop.start('/usr/libexec/xdg-desktop-portal');
  await vi.waitFor(async () => expect(await portalOwner()).toContain('true'));
  await desktop.run('gsettings', ['set', SETTINGS, 'custom-keybindings', `['${THEIRS}']`]);
  await desktop.run('gsettings', [
    'set',
    `${SETTINGS}.custom-keybinding:${THEIRS}`,
    'binding',
    '<Primary><Alt>K',
  ]);
  await desktop.run('gsettings', [
    'set',
    `${SETTINGS}.custom-keybinding:${FOLDER}/orvane-cancel/`,
    'binding',
    'Escape',
  ]);
  gnome = await openGnome();
});
afterAll(async () => {
  await gnome?.close();
  portal?.disconnect();
  settings?.stop();
  await desktop?.stop();
});
beforeEach(() => {
  answer = 0;
  bound = [];
});

test('a cancel key that a run has left bound is free again', async () => {
  await expect.poll(() => get(`${FOLDER}/orvane-cancel/`, 'binding')).toBe("''");
});

test('a tapped hotkey is one of the keybindings that GNOME shows', async () => {
  const press = vi.fn();
  expect(await gnome.registerKeybinding('meeting', 'Control+Alt+M', press, 'tap')).toBe('bound');
  expect(await list()).toBe(`['${THEIRS}', '${FOLDER}/orvane-meeting/']`);
  expect(await get(`${FOLDER}/orvane-meeting/`, 'binding')).toBe("'<Control><Alt>m'");
  const command = (await get(`${FOLDER}/orvane-meeting/`, 'command')).slice(1, -1);
  await desktop.run('sh', ['-c', command]);
  await expect.poll(() => press.mock.calls).toEqual([[]]);
  expect(await gnome.unregisterKeybinding('meeting')).toBe(true);
  expect(await list()).toBe(`['${THEIRS}']`);
  expect(await get(`${FOLDER}/orvane-meeting/`, 'command')).toBe("''");
});

test('keys of another keybinding are refused, however they are written', async () => {
  expect(await gnome.registerKeybinding('dictation', 'Alt+Control+K', vi.fn(), 'tap')).toBe('conflict');
  expect(await list()).toBe(`['${THEIRS}']`);
});

test('hotkeys are tapped until the user has agreed, and then tell both ends of a press', async () => {
  const press = vi.fn();
  expect(await gnome.registerKeybinding('dictation', 'F8', press, 'tap')).toBe('bound');
  expect(await gnome.registerKeybinding('meeting', 'Control+F7', vi.fn(), 'tap')).toBe('bound');
  expect([gnome.asksUser?.(), gnome.supportsPushToTalk(), bound]).toEqual([true, false, []]);
  answer = 1;
  expect(await gnome.askUser?.()).toBe(false);
  expect(await list()).toContain(`${FOLDER}/orvane/`);
  answer = 0;
  bound = [];
  expect(await gnome.askUser?.()).toBe(true);
  const both = ['dictation-F8 F8', 'meeting-CTRL+F7 CTRL+F7'];
  // The question, and what came of it
  expect([gnome.supportsPushToTalk(), bound, await list()]).toEqual([true, [both, both], `['${THEIRS}']`]);
  expect(restedMs).toBeGreaterThan(LET_GO_MS);

  signal('Activated');
  signal('Activated'); // still held
  signal('Activated', 'dictation-F8', '/another');
  signal('Deactivated');
  await expect
    .poll(() => press.mock.calls)
    .toEqual([
      [undefined, 'down'],
      [undefined, 'up'],
    ]);
});

test('keys that are let go of for a while are not forgotten, and a new key is asked for by itself', async () => {
  await gnome.suspend?.();
  expect(bound).toEqual([]);
  await gnome.registerKeybinding('dictation', 'F8', vi.fn(), 'push');
  await gnome.registerKeybinding('meeting', 'Control+F7', vi.fn(), 'tap');
  expect(bound).toEqual([['dictation-F8 F8', 'meeting-CTRL+F7 CTRL+F7']]);
  expect(await gnome.askUser?.()).toBe(true);

  bound = [];
  const press = vi.fn();
  await gnome.registerKeybinding('dictation', 'F9', press, 'push');
  expect([bound, await get(`${FOLDER}/orvane/`, 'binding')]).toEqual([[['meeting-CTRL+F7 CTRL+F7']], "'F9'"]);
  expect(gnome.supportsPushToTalk()).toBe(false);
  await gnome.askUser?.();
  expect([bound.at(-1), await list()]).toEqual([
    ['dictation-F9 F9', 'meeting-CTRL+F7 CTRL+F7'],
    `['${THEIRS}']`,
  ]);
  await gnome.unregisterKeybinding('meeting');
  expect(bound.at(-1)).toEqual(['dictation-F9 F9']);
});

test('hotkeys are bound anew when the portal has lost them', async () => {
  const closed = ['org.freedesktop.impl.portal.Session', 'Closed'] as const;
  const before = session;
  portal.send(Message.newSignal(session, ...closed, '', []));
  await expect.poll(() => bound).toEqual([['dictation-F9 F9']]);
  expect(session).not.toBe(before);
  expect(await gnome.registerKeybinding('dictation', 'F9', vi.fn(), 'push')).toBe('bound');
});

test('keys that the user changes in GNOME’s settings are the hotkey, and can be changed back', async () => {
  const changes = vi.fn();
  gnome.followChanges?.(changes);
  chosen.set('dictation-F9', '<Control><Alt>d');
  await keepAgreed([['dictation-F9']]);
  portal.send(
    Message.newSignal(
      '/org/freedesktop/portal/desktop',
      GLOBAL_SHORTCUTS_INTERFACE,
      'ShortcutsChanged',
      'oa(sa{sv})',
      [session, []],
    ),
  );
  await expect.poll(() => changes.mock.calls).toEqual([['dictation', 'Control+Alt+D']]);
  await gnome.registerKeybinding('dictation', 'Alt+Control+D', vi.fn(), 'push');
  expect([bound, await list()]).toEqual([[], `['${THEIRS}']`]);
  await gnome.registerKeybinding('dictation', 'F9', vi.fn(), 'push');
  await gnome.askUser?.();
  expect([bound.at(-1), changes.mock.calls.length]).toEqual([['dictation-F9~ F9'], 1]);
});

test('the cancel key belongs to Orvane while a recording runs, and only while Orvane answers', async () => {
  const entries = ['cancel', 'held-cancel'].map((name) => `${FOLDER}/orvane-${name}/`);
  const bindings = () => Promise.all(entries.map((entry) => get(entry, 'binding')));
  const keys = ['Escape', 'Control+Shift+Escape'];
  const press = vi.fn();
  await gnome.holdCancelKeys?.(keys, press);
  expect(await list()).toBe(`[${[THEIRS, ...entries].map((path) => `'${path}'`).join(', ')}]`);
  expect(await bindings()).toEqual(["'Escape'", "'<Control><Shift>Escape'"]);
  const [command = '', another = ''] = await Promise.all(
    entries.map(async (entry) => (await get(entry, 'command')).slice(1, -1)),
  );
  await desktop.run('sh', ['-c', another]);
  await expect.poll(() => press.mock.calls).toEqual([[]]);
  await gnome.releaseCancelKeys?.();
  expect(await bindings()).toEqual(["''", "''"]);
  await gnome.holdCancelKeys?.(keys.slice(0, 1), press);
  expect(await bindings()).toEqual(["'Escape'", "''"]);
  await desktop.run('sh', ['-c', command.replace('--dest=', '--dest=no.longer.')]);
  expect(await bindings()).toEqual(["''", "''"]);
});

test('nothing of it is left among GNOME’s keybindings at the end', async () => {
  await gnome.registerKeybinding('translation', 'F6', vi.fn(), 'tap');
  await gnome.close();
  expect(await list()).toBe(`['${THEIRS}']`);
});

test('what the user has agreed to holds where a login was too busy for the first look at it', async () => {
  const tools = join(desktop.home, 'busy');
  await mkdir(tools);
  const failingOnce =
    '#!/bin/sh\n[ -e "$0.asked" ] || { touch "$0.asked"; exit 1; }\nexec /usr/bin/gsettings "$@"\n';
  await writeFile(join(tools, 'gsettings'), failingOnce, { mode: 0o755 });
  const next = await openGnome({ ...desktop.env, PATH: `${tools}:${desktop.env.PATH}` });
  expect(next.supportsPushToTalk()).toBe(true);
  await next.close();
});

test('keybindings that a run has left take no keys from the portal, and come back where it hands out none', async () => {
  const left = { orvane: 'F8', 'orvane-meeting': 'F7' };
  await keepAgreed([
    ['dictation-F8', 'F8'],
    ['meeting-F7', 'F7'],
  ]);
  const paths = Object.keys(left).map((name) => `${FOLDER}/${name}/`);
  for (const [index, key] of Object.values(left).entries())
    await desktop.run('gsettings', ['set', `${SETTINGS}.custom-keybinding:${paths[index]}`, 'binding', key]);
  const listed = `[${[THEIRS, ...paths].map((path) => `'${path}'`).join(', ')}]`;
  await desktop.run('gsettings', ['set', SETTINGS, 'custom-keybindings', listed]);
  const next = await openGnome();
  const register = () => next.registerKeybinding('dictation', 'F8', vi.fn(), 'push');
  await register();
  expect([bound, await list()]).toEqual([[['dictation-F8 F8', 'meeting-F7 F7']], `['${THEIRS}']`]);
  expect(restedMs).toBeGreaterThan(LET_GO_MS);
  await next.suspend?.();
  answer = 1;
  expect([await register(), await list()]).toEqual(['bound', `['${THEIRS}', '${FOLDER}/orvane/']`]);
  // Nor does the next one take the first one's key away
  await next.registerKeybinding('meeting', 'F7', vi.fn(), 'tap');
  expect(await list()).toBe(listed);
  await next.close();
});

test.each(['Failed to read', 'error: no such schema'])(
  'a list that cannot be read is never written: %s',
  async (answer) => {
    const run = vi.fn(async (_tool: string, verb?: string) => {
      if (verb === 'get' && answer.startsWith('Failed')) throw new Error(answer);
      return answer;
    });
    const keybindings = new GnomeKeybindings(run);
    await expect(keybindings.set('dictation', 'F8')).rejects.toThrow();
    await expect(keybindings.remove('dictation')).rejects.toThrow();
    expect(run.mock.calls.map(([, verb]) => verb)).toEqual(['get', 'get']);
  },
);

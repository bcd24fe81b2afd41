import { SessionBus } from '../../src/shell/freedesktop/sessionBus.ts';
import { untilReady } from '../desktop/desktopSession.ts';
import { keyCodesOf, X11_OFFSET } from './keyCodes.ts';
import {
  answerQuestion,
  openWaylandSession,
  type ShownWindow,
  type WaylandDesktop,
} from './waylandSession.ts';

const SHELL = { destination: 'org.gnome.Shell', path: '/org/gnome/Shell', interface: 'org.gnome.Shell' };
const DEVICES = `
  const seat = imports.gi.Clutter.get_default_backend().get_default_seat();
  const { KEYBOARD_DEVICE, POINTER_DEVICE } = imports.gi.Clutter.InputDeviceType;
  global.keyboard = seat.create_virtual_device(KEYBOARD_DEVICE);
  global.pointer = seat.create_virtual_device(POINTER_DEVICE);
  null`;
const NOW = 'imports.gi.GLib.get_monotonic_time()';

/** As the shell counts them. */
export const CTRL_SHIFT = 5;

interface GnomeDesktop extends WaylandDesktop {
  hasShortcut(name: string, modifiers?: number): Promise<boolean>;
  agreeToShortcuts(): Promise<void>;
}

/** GNOME's shell without a screen. Its own scripts are the hands and the eyes. */
export async function startGnome({ monitors = 1 } = {}): Promise<GnomeDesktop> {
  const session = await openWaylandSession({
    XDG_CURRENT_DESKTOP: 'GNOME',
    XDG_SESSION_DESKTOP: 'gnome',
    DESKTOP_SESSION: 'gnome',
  });
  const { env, run, start } = session;
  const set = (schema: string, key: string, value: string) => run('gsettings', ['set', schema, key, value]);
  let bus: SessionBus | null = null;

  async function evaluate<Answer>(script: string): Promise<Answer> {
    const [isDone, answer] =
      (await bus?.call({ ...SHELL, member: 'Eval', signature: 's', body: [script] })) ?? [];
    if (!isDone) throw new Error(`GNOME's shell: ${answer}`);
    return JSON.parse(String(answer) || 'null');
  }
  const turn = async (codes: number[], isDown: boolean) => {
    const keys = codes.map((code) => `global.keyboard.notify_key(${NOW}, ${code}, ${isDown ? 1 : 0});`);
    await evaluate(`${keys.join('')} null`);
  };
  const press = (name: string) => turn(keyCodesOf(name), true);
  const release = (name: string) => turn(keyCodesOf(name).toReversed(), false);

  async function hasShortcut(name: string, modifiers = 0): Promise<boolean> {
    const [code = 0] = keyCodesOf(name);
    const keys = `${code + X11_OFFSET}, ${modifiers}`;
    return (await evaluate(`global.display.get_keybinding_action(${keys})`)) !== 0;
  }
  async function click(x: number, y: number): Promise<void> {
    await evaluate(`global.pointer.notify_absolute_motion(${NOW}, ${x}, ${y}); null`);
    for (const isDown of [1, 0]) await evaluate(`global.pointer.notify_button(${NOW}, 1, ${isDown}); null`);
  }
  const windows = () =>
    evaluate<ShownWindow[]>(`global.get_window_actors().map(({ meta_window: shown }) => {
      const { x, y } = shown.get_frame_rect();
      return { title: shown.get_title() ?? '', x, y, isInFront: shown.has_focus() };
    })`);
  /** A click that comes with the question itself can go to the window beneath, which then hides it. */
  const answer = async (about: string, ...buttons: Array<[right: number, down: number]>) => {
    const find = async () => (await windows()).find(({ title }) => title === about);
    await answerQuestion(find, async ({ x, y }) => {
      await evaluate(`global.get_window_actors()
        .find(({ meta_window: { title } }) => title === '${about}')?.meta_window.activate(0); null`);
      for (const [right, down] of buttons) await click(x + right, y + down);
    });
  };

  try {
    await set('org.gnome.desktop.interface', 'enable-animations', 'false');
    await set('org.gnome.shell', 'welcome-dialog-last-shown-version', '99');
    await set('org.gnome.desktop.background', 'picture-options', 'none');
    const screens = Array.from({ length: monitors }, () => ['--virtual-monitor', '1600x900']).flat();
    start('gnome-shell', ['--headless', '--wayland', '--unsafe-mode', ...screens]);
    bus = await SessionBus.connect({ address: env.DBUS_SESSION_BUS_ADDRESS as string });
    // Until then it swallows keys and clicks
    await untilReady('GNOME', async () => !(await evaluate('Main.layoutManager._startingUp')));
    // Without a keyboard no program can take the clipboard
    await evaluate(DEVICES);
    for (const name of ['WAYLAND_DISPLAY', 'DISPLAY', 'XAUTHORITY'])
      env[name] = await evaluate(`imports.gi.GLib.getenv('${name}')`);
    await run('dbus-update-activation-environment', ['--all']);
    start('/usr/libexec/gsd-media-keys');
    start('/usr/libexec/gsd-xsettings');
    await evaluate('Main.overview.hide()');
  } catch (failure) {
    await session.stop();
    throw failure;
  }

  return {
    ...session,
    press,
    release,
    key: (name) => press(name).then(() => release(name)),
    click,
    hasShortcut,
    windows,
    agree: () => answer('Remote Desktop', [574, 157], [612, 22]), // "Allow Remote Interaction", "Share"
    agreeToShortcuts: () => answer('Add Keyboard Shortcuts', [440, 22]), // "Add"

    setDark: async (isDark) =>
      void (await set('org.gnome.desktop.interface', 'color-scheme', isDark ? 'prefer-dark' : 'default')),
    setLayout: async (layout) =>
      void (await set('org.gnome.desktop.input-sources', 'sources', `[('xkb', '${layout}')]`)),
    async screenshot(path) {
      const call = {
        ...SHELL,
        destination: 'org.gnome.Shell.Screenshot',
        path: '/org/gnome/Shell/Screenshot',
      };
      await bus?.call({
        ...call,
        interface: 'org.gnome.Shell.Screenshot',
        member: 'Screenshot',
        signature: 'bbs',
        body: [false, false, path],
      });
    },
    async stop() {
      bus?.stop();
      await session.stop();
    },
  };
}

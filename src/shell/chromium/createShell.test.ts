import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { symlinkSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../tests/desktop/virtualDesktop.ts';
import { delay } from '../../shared/async/delay.ts';
import type { PageRequest, Shell, ShellOptions, ShellWindow, WindowSpec } from '../index.ts';
import { decodePng } from '../png.ts';
import { eventMask, XServer } from '../x11/server.ts';
import { BrowserProcess } from './browserProcess.ts';
import { createShell } from './createShell.ts';

const ORIGIN = 'https://app.orvane.localhost';
const RED = [255, 0, 0];
const BOUNDS = { x: 300, y: 200, width: 400, height: 300 };
const PAGES: Record<string, string> = {
  '/plain':
    '<title>Plain</title><input autofocus><a href="https://example.com/away">away</a><a href="beside">beside</a>',
  '/pill': '<body style="margin: 0"><div style="width: 50px; height: 100px; background: #ff0000"></div>',
  '/meter': `<canvas width="40" height="40" style="position: fixed; left: 100px; top: 20px"></canvas><script>
    const green = new Uint8Array(40 * 40 * 4).map((_, index) => [0, 255, 0, 255][index % 4]).toBase64();
    const offer = (detail) => !document.querySelector('canvas').dispatchEvent(
      new CustomEvent('orvane:picture', { detail, bubbles: true, cancelable: true }));
  </script>`,
  '/echo': `<script>
    const say = (type, detail) => document.dispatchEvent(new CustomEvent(type, { detail }));
    document.addEventListener('orvane:to-page', ({ detail }) => say('orvane:to-service', detail + '!'));
    setTimeout(() => say('orvane:ready'), 30);
  </script>`,
};

let desktop: VirtualDesktop;
let shell: Shell;
/** Another program, with a window. */
let other: ChildProcess | undefined;
const forwarded: PageRequest[] = [];
/** What a proxy on this machine was asked for. */
const proxied: unknown[] = [];
const proxy = createServer(({ url }, response) => response.end(`${proxied.push(url)}`));
proxy.on('connect', ({ url }, socket) => socket.end(`${proxied.push(url)}`));
const logged: unknown[] = [];

/** Longer than the path of a socket may be. */
const userData = () => join(desktop.home, 'long'.repeat(25), 'orvane');

const options = (): ShellOptions => ({
  userData: userData(),
  origin: ORIGIN,
  log: (...line) => void logged.push(line),
  serve: ({ url }) => {
    const body = PAGES[url.pathname];
    return body ? { status: 200, headers: { 'content-type': 'text/html' }, body } : { status: 404 };
  },
  forward: async (request) => {
    forwarded.push(request);
    return { status: 200, headers: { 'Content-Type': 'text/plain' }, body: 'forwarded' };
  },
});

async function openLoaded(spec: WindowSpec): Promise<ShellWindow> {
  const window = await shell.open({ bounds: BOUNDS, ...spec });
  await once(window, 'loaded');
  return window;
}

const profile = () => join(userData(), 'browser');

/** Ends the processes with this command line. */
async function kill(commandLine: string): Promise<void> {
  const pids = await desktop.run('pgrep', ['-f', '--', commandLine]);
  for (const pid of pids.trim().split('\n')) process.kill(Number(pid), 'SIGKILL');
}

const windowManager = async () => Number(/\d+/.exec(await desktop.run('xprop', ['-root', '_OPENBOX_PID'])));

/** What the window's properties say to the window manager, or it to them. */
const property = async (window: ShellWindow, name: string) =>
  (await desktop.run('xprop', ['-id', `${window.nativeId}`, name])).trim();

/** Red, green and blue of one point on the screen. */
async function pixel(x: number, y: number): Promise<number[]> {
  const path = join(desktop.home, 'screen.png');
  await desktop.screenshot(path);
  const { width, bgra } = decodePng(await readFile(path));
  const at = (y * width + x) * 4;
  return [bgra[at + 2], bgra[at + 1], bgra[at]] as number[];
}

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  desktop.enter();
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  Object.assign(process.env, { http_proxy: address, https_proxy: address });
  shell = (await createShell(options(), [])) as Shell;
});

/** The next test would find what one that fails has left open. */
afterEach(async () => {
  const closed = shell.windows.map((window) => once(window, 'closed'));
  for (const window of shell.windows) window.destroy();
  await Promise.all(closed);
});
afterAll(async () => {
  await shell?.quit();
  proxy.close();
  await desktop?.stop();
});

it('gets its window even when it and the window manager are both too busy to see it being born', async () => {
  const manager = await windowManager();
  process.kill(manager, 'SIGSTOP');
  const busy = setInterval(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 400), 1);
  const opening = openLoaded({ path: '/plain' });
  await delay(3000);
  clearInterval(busy);
  await delay(100);
  process.kill(manager, 'SIGCONT');
  (await opening).destroy();
});

describe('A window', () => {
  it('lets the desktop show through where its page paints nothing', async () => {
    const pill = await openLoaded({ path: '/pill', transparent: true, focusable: false });
    await pill.showInactive();
    await vi.waitFor(async () => expect(await pixel(320, 250)).toEqual(RED));
    expect(await pixel(400, 250)).toEqual([0x30, 0x60, 0xa0]);
    expect(pill.focused).toBe(false);
    pill.destroy();
  });

  it('stays in sight over a program that fills the screen, and when that one is minimised', async () => {
    const pill = await openLoaded({
      path: '/pill',
      transparent: true,
      focusable: false,
      level: 'screen-saver',
    });
    await pill.showInactive();
    const film = desktop.start('xterm', ['-fullscreen', '-bg', '#00ff00']);
    const seen = async () => [await pixel(320, 250), await pixel(1200, 700)];
    await vi.waitFor(async () => expect(await seen()).toEqual([RED, [0, 255, 0]]));
    await desktop.run('xdotool', ['getactivewindow', 'windowminimize']);
    await vi.waitFor(async () => expect(await seen()).toEqual([RED, [0x30, 0x60, 0xa0]]));
    film.kill();
    pill.destroy();
  });

  it('shows the pictures of a canvas that rests, until the page paints them itself', async () => {
    const window = await openLoaded({ path: '/meter', transparent: true });
    await window.showInactive();
    expect(await window.evaluate('[offer(green), offer(green)]')).toEqual([false, true]);
    await vi.waitFor(async () => expect(await pixel(420, 240)).toEqual([0, 255, 0]));
    expect(await pixel(460, 240)).toEqual([0x30, 0x60, 0xa0]);

    const repaint = 'document.body.style.border = "1px solid red"';
    expect(await window.evaluate(`${repaint}; offer('')`)).toBe(false);
    await vi.waitFor(async () => expect(await pixel(420, 240)).toEqual([0x30, 0x60, 0xa0]));
    window.destroy();
  });

  it('shows its page the place and size that the shell names', async () => {
    const window = await openLoaded({ path: '/plain', show: true });
    await once(window, 'show');
    await window.setBounds({ x: 120.4, y: 90, width: 250.6, height: 170 });
    expect(window.getBounds()).toEqual({ x: 120, y: 90, width: 251, height: 170 });
    await vi.waitFor(async () =>
      expect(await window.evaluate('[screenX, screenY, innerWidth, innerHeight]')).toEqual([
        120, 90, 251, 170,
      ]),
    );
    window.destroy();
  });

  it('returns to its own bounds after it was maximised, also when a busy desktop hid it late meanwhile', async () => {
    const window = await openLoaded({ path: '/plain' });
    await window.show();
    window.maximize();
    await once(window, 'maximize');
    const manager = await windowManager();
    process.kill(manager, 'SIGSTOP');
    setTimeout(() => process.kill(manager, 'SIGCONT'), 500);
    await window.hide();
    await window.show();
    await vi.waitFor(() => expect(window.focused).toBe(true));
    expect(await property(window, '_NET_WM_STATE')).toContain('MAXIMIZED');
    expect(window.getNormalBounds()).toEqual(BOUNDS);
    window.unmaximize();
    await vi.waitFor(() => expect(window.getBounds()).toEqual(BOUNDS));
    window.destroy();
  });

  it('gives the focus back to the program that had it', async () => {
    other = desktop.start('xterm', ['-title', 'Other']);
    await vi.waitFor(async () =>
      expect(await desktop.run('xdotool', ['getactivewindow', 'getwindowname'])).toBe('Other\n'),
    );
    // On a busy machine the window manager can meet a new window before the shell has taken it
    const server = await XServer.connect();
    const name = (window: number) => server.setNumbers(server.root, '_NET_ACTIVE_WINDOW', 'WINDOW', [window]);
    server.watchRoot(eventMask.SubstructureNotify);
    const stopNaming = server.listen('CreateNotify', ({ wid }) => name(wid));
    const [window, hidden] = [await openLoaded({ path: '/plain' }), await openLoaded({ path: '/plain' })];
    stopNaming();
    await window.show();
    await vi.waitFor(() => expect(window.focused).toBe(true));
    // Nor has it told by then who has the focus
    name(hidden.nativeId);
    await server.sync();
    server.stop();
    window.blur();
    await vi.waitFor(() => expect(window.focused).toBe(false));
    await vi.waitFor(async () =>
      expect(await desktop.run('xdotool', ['getactivewindow', 'getwindowname'])).toBe('Other\n'),
    );
    for (const one of [window, hidden]) one.destroy();
  });

  it('gives the focus back to another window of ours, if that had it', async () => {
    const [panel, pill] = [await openLoaded({ path: '/plain' }), await openLoaded({ path: '/plain' })];
    const inFront = async () => Number(await desktop.run('xdotool', ['getactivewindow']));
    for (const window of [panel, pill]) {
      await window.show();
      await vi.waitFor(async () => expect(await inFront()).toBe(window.nativeId));
    }
    pill.blur();
    await vi.waitFor(async () => expect(await inFront()).toBe(panel.nativeId));
    pill.setFocusable(false);
    panel.blur();
    await vi.waitFor(async () =>
      expect(await desktop.run('xdotool', ['getwindowfocus', 'getwindowname'])).toBe('Other\n'),
    );
    for (const window of [panel, pill]) window.destroy();
  });

  it('gives it to the next program when that one is gone, and to nobody when there is none', async () => {
    const inFront = () => desktop.run('xdotool', ['getactivewindow', 'getwindowname']).catch(() => 'nobody');
    const others = ['Below', 'Above'].map((title) => ({
      title,
      open: async () => {
        const program = desktop.start('xterm', ['-title', title]);
        await vi.waitFor(async () => expect(await inFront()).toBe(`${title}\n`));
        return program;
      },
    }));
    other?.kill();
    const programs = [];
    for (const { open } of others) programs.push(await open());
    const window = await openLoaded({ path: '/plain' });
    for (const next of ['Below\n', 'nobody']) {
      await window.show();
      await vi.waitFor(() => expect(window.focused).toBe(true));
      const program = programs.pop();
      program?.kill();
      if (program) await once(program, 'exit');
      window.blur();
      await vi.waitFor(() => expect(window.focused).toBe(false));
      await vi.waitFor(async () => expect(await inFront()).toBe(next));
    }
    window.destroy();
  });

  it('gives it to no dialog that its program has hidden and keeps for the next time', async () => {
    const inFront = (...what: string[]) => desktop.run('xdotool', ['getactivewindow', ...what]);
    const programs = [];
    for (const title of ['Editor', 'Dialog']) {
      programs.push(desktop.start('xterm', ['-title', title]));
      await vi.waitFor(async () => expect(await inFront('getwindowname')).toBe(`${title}\n`));
    }
    const dialog = (await inFront()).trim();
    const window = await openLoaded({ path: '/plain' });
    await window.show();
    await vi.waitFor(() => expect(window.focused).toBe(true));
    await desktop.run('xdotool', ['windowunmap', '--sync', dialog]);
    window.blur();
    await vi.waitFor(async () => expect(await inFront('getwindowname')).toBe('Editor\n'));
    for (const program of programs) program.kill();
    window.destroy();
  });

  it('gets no frame when the browser asks for one, and comes back when the window manager has lost it', async () => {
    const pill = await openLoaded({
      path: '/pill',
      focusable: false,
      level: 'screen-saver',
      allWorkspaces: true,
    });
    await pill.hide();
    await pill.showInactive();
    const state = async () => [
      await property(pill, '_NET_FRAME_EXTENTS'),
      await property(pill, '_NET_WM_DESKTOP'),
      await property(pill, '_NET_WM_STATE'),
      pill.getBounds(),
    ];
    const wished = [
      '_NET_FRAME_EXTENTS(CARDINAL) = 0, 0, 0, 0',
      '_NET_WM_DESKTOP(CARDINAL) = 4294967295',
      expect.stringContaining('_NET_WM_STATE_ABOVE'),
      BOUNDS,
    ];
    await vi.waitFor(async () => expect(await state()).toEqual(wished));
    // As the browser does after each change of the desktop's theme
    const wish = ['-f', '_MOTIF_WM_HINTS', '32c', '-set', '_MOTIF_WM_HINTS', '2, 0, 1, 0, 0'];
    await desktop.run('xprop', ['-id', `${pill.nativeId}`, ...wish]);
    await delay(500);
    expect(await state()).toEqual(wished);
    // As it does late on a busy machine
    await pill.hide();
    await desktop.run('xdotool', ['windowmap', `${pill.nativeId}`]);
    const facts = () => desktop.run('xwininfo', ['-id', `${pill.nativeId}`]);
    await vi.waitFor(async () => expect(await facts()).toContain('IsUnMapped'));
    await pill.showInactive();
    await vi.waitFor(async () => expect(await state()).toEqual(wished));
    await desktop.run('xdotool', ['windowunmap', `${pill.nativeId}`]);
    await vi.waitFor(async () => expect(await property(pill, 'WM_STATE')).toContain('Normal'));
    await vi.waitFor(async () => expect(await state()).toEqual(wished));
    pill.destroy();
  });

  it('comes to the workspace on which it is asked for', async () => {
    const window = await openLoaded({ path: '/plain' });
    await window.show();
    await desktop.run('xdotool', ['set_desktop', '1']);
    await vi.waitFor(async () => expect(await window.isOnOtherWorkspace()).toBe(true));
    await window.show();
    await vi.waitFor(async () =>
      expect([await window.isOnOtherWorkspace(), window.focused]).toEqual([false, true]),
    );
    await desktop.run('xdotool', ['set_desktop', '0']);
    window.destroy();
  });

  it('takes over what was made ahead for it, or does without where that has died meanwhile', async () => {
    shell.prepareWindow();
    const window = await openLoaded({ path: '/plain' });
    expect(await window.evaluate('[document.title, history.length]')).toEqual(['Plain', 1]);
    shell.prepareWindow();
    const renderer = `type=renderer.*${profile()}`;
    const renderers = async () => (await desktop.run('pgrep', ['-f', '--', renderer])).trim().split('\n');
    await vi.waitFor(async () => expect(await renderers()).toHaveLength(2));
    const gone = once(window, 'page-gone');
    // The one that was made ahead goes first, so that the shell has heard of its end
    process.kill(Number((await renderers()).at(-1)), 'SIGKILL');
    await vi.waitFor(async () => expect(await renderers()).toHaveLength(1));
    await kill(renderer);
    await gone;
    const next = await openLoaded({ path: '/plain' });
    expect(await next.evaluate('document.title')).toBe('Plain');
    window.destroy();
    next.destroy();
  });

  it('stays when its owner refuses to close it, and goes when nobody does', async () => {
    const window = await openLoaded({ path: '/plain' });
    await window.show();
    // It is the window manager that hears this key
    await vi.waitFor(async () =>
      expect(Number(await desktop.run('xdotool', ['getactivewindow']))).toBe(window.nativeId),
    );
    const closeKey = () => desktop.key('alt+F4');
    window.once('close-request', (refuse) => refuse());
    await closeKey();
    const told = () => [window.listenerCount('close-request'), window.destroyed, window.focused];
    await vi.waitFor(() => expect(told()).toEqual([0, false, true]));
    expect(await window.evaluate('document.title')).toBe('Plain');
    const closed = once(window, 'closed');
    await closeKey();
    await closed;
    expect(window.destroyed).toBe(true);
  });
});

describe('A page', () => {
  it('gets texts in order, the first of them before it listens', async () => {
    const window = await shell.open({ path: '/echo' });
    const heard: string[] = [];
    window.on('message', (text) => heard.push(text));
    window.once('document-start', () => {
      window.post('one "quoted" \u2028 line');
      window.post('😀'.repeat(500_000));
      window.post('three');
    });
    await vi.waitFor(() => expect(heard).toHaveLength(3));
    expect(heard).toEqual(['one "quoted" \u2028 line!', `${'😀'.repeat(500_000)}!`, 'three!']);
    window.destroy();
  });

  it('may use the keys of the browser, which do nothing by themselves', async () => {
    const window = await openLoaded({ path: '/plain' });
    await window.evaluate(`{
      globalThis.keys = [];
      addEventListener('keydown', ({ key, defaultPrevented }) => keys.push(key + defaultPrevented));
    }`);
    await window.show();
    await vi.waitFor(() => expect(window.focused).toBe(true));
    for (const key of ['a', 'ctrl+a', 'ctrl+c', 'End', 'ctrl+v', 'ctrl+t', 'ctrl+w', 'F11'])
      await desktop.key(key);
    await vi.waitFor(async () => expect(await window.evaluate('keys.at(-1)')).toBe('F11false'));
    expect(await window.evaluate('document.querySelector("input").value')).toBe('aa');
    expect([window.destroyed, window.fullScreen, shell.windows.length]).toEqual([false, false, 1]);
    window.destroy();
  });

  it('hears of a press beside its window, also when it never has the focus', async () => {
    const window = await openLoaded({ path: '/pill', transparent: true, focusable: false });
    await window.showInactive();
    window.setInputRegion(null);
    await window.evaluate(`{
      globalThis.heard = [];
      for (const type of ['mousedown', 'blur']) addEventListener(type, () => heard.push(type));
    }`);
    const press = (x: number, y: number) =>
      desktop.run('xdotool', ['mousemove', `${x}`, `${y}`, 'click', '1', 'sleep', '0.1']);
    await press(320, 250);
    await press(250, 250);
    await vi.waitFor(async () => expect(await window.evaluate('heard')).toEqual(['mousedown', 'blur']));
    window.destroy();
  });

  it('reaches other addresses through the service, but never leaves for them', async () => {
    const window = await openLoaded({ path: '/plain' });
    const answer = await window.evaluate(`
      fetch('https://api.example.com/v1', { method: 'PUT', body: 'ü', headers: { 'X-Key': 'k' } })
        .then((response) => response.text())`);
    expect(answer).toBe('forwarded');
    expect(
      forwarded.map(({ url, method, headers, body }) => [url.href, method, headers['x-key'], `${body}`]),
    ).toEqual([['https://api.example.com/v1', 'PUT', 'k', 'ü']]);
    const away = once(window, 'navigate');
    await window.evaluate('document.querySelector("a").click()');
    expect(await away).toEqual(['https://example.com/away']);
    await window.evaluate('document.querySelector("a[href=beside]").click()');
    await vi.waitFor(() => expect(logged).toContainEqual(['Blocked navigation', `${ORIGIN}/beside`]));
    expect(await window.evaluate('location.href')).toBe(`${ORIGIN}/plain`);
    const line = `new Promise((end) => { new WebSocket('wss://example.com/?words').onclose = () => end('closed'); })`;
    expect([await window.evaluate(line), proxied]).toEqual(['closed', []]);
    window.destroy();
  });

  it('goes on after it was refused a window of its own', async () => {
    const window = await openLoaded({ path: '/plain' });
    for (const url of ['https://example.com/', `${ORIGIN}/plain`]) {
      const wish = once(window, 'new-window');
      await window.evaluate(`globalThis.popup = window.open('${url}'), null`);
      expect(await wish).toEqual([url]);
      await expect.poll(() => window.evaluate('popup?.closed ?? true')).toBe(true);
      expect(await window.evaluate('new Promise((resolve) => setTimeout(resolve, 0, "awake"))')).toBe(
        'awake',
      );
    }
    window.destroy();
  });

  it('loads again after its process has crashed', async () => {
    const window = await openLoaded({ path: '/plain' });
    const unanswered = window.evaluate('new Promise(() => {})').catch((failure: Error) => failure.message);
    const gone = once(window, 'page-gone');
    await kill(`type=renderer.*${profile()}`);
    expect(await gone).toEqual(['killed', 9]);
    expect(window.crashed).toBe(true);
    expect(await unanswered).toContain('gone');
    await window.reload();
    expect([window.crashed, await window.evaluate('document.title')]).toEqual([false, 'Plain']);
    window.destroy();
  });
});

describe('The browser', () => {
  it('understands all that it has been told', () => {
    expect(logged).not.toContainEqual(['The browser does not understand', expect.anything()]);
  });

  it('is missed when it dies', async () => {
    const gone = once(shell, 'gone');
    await kill(`user-data-dir=${profile()} .*remote-debugging-pipe`);
    await gone;
    await shell.quit();
  });

  it('starts beside one that outlived its service, and past the lock of a machine with another name', async () => {
    const starts = async () => {
      shell = (await createShell(options(), [])) as Shell;
      return (await openLoaded({ path: '/plain' })).evaluate('document.title');
    };
    await new BrowserProcess(profile(), []).pipe.browser.send('SystemInfo.getInfo');
    expect(await starts()).toBe('Plain');
    await shell.quit();
    symlinkSync('elsewhere-4711', join(profile(), 'SingletonLock'));
    expect(await starts()).toBe('Plain');
  });

  it('is shared: a second start hands its arguments over', async () => {
    const again = once(shell, 'second-launch');
    expect(await createShell(options(), ['--show'])).toBeNull();
    expect(await again).toEqual([['--show']]);
  });
});

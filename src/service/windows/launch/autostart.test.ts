import { execFileSync, spawn } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { attempt } from '../../../shared/attempt.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { LoginItemSettings, LoginItems } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import type { ApplicationEntryNeeds } from './applicationEntry.ts';
import { AutoStart } from './autoStart.ts';
import { registerAutoStartChannels } from './autoStartChannels.ts';
import { execValue } from './desktopEntry.ts';
import { resolveLaunchCommand } from './launchCommand.ts';
import { LinuxAutostart } from './linuxAutostart.ts';
import { getRelaunchCommand, relaunchOnceGone } from './relaunch.ts';

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvane-autostart-'));
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

function putFile(path: string, content = ''): string {
  const file = join(home, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

describe('on Linux', () => {
  const linux = (needs: Partial<ApplicationEntryNeeds> = {}) =>
    new LinuxAutostart({
      command: ['/opt/orvane'],
      env: { XDG_DATA_DIRS: join(home, 'system') },
      home,
      icon: null,
      ...needs,
    });

  it('writes an entry that starts the application hidden, and takes it away again', async () => {
    const autostart = linux({ icon: putFile('icon.png', 'picture') });
    await autostart.setAutostartEnabled(true);
    expect(readFileSync(join(home, '.config/autostart/orvane.desktop'), 'utf8')).toBe(`[Desktop Entry]
Type=Application
Name=Orvane
Comment=Voice dictation and AI agent
Exec="/opt/orvane" --hidden
Icon=orvane
Terminal=false
Categories=Utility;
TryExec=/opt/orvane
X-GNOME-Autostart-enabled=true
`);
    expect(readFileSync(join(home, '.local/share/icons/hicolor/256x256/apps/orvane.png'), 'utf8')).toBe(
      'picture',
    );
    expect(await autostart.isAutostartEnabled()).toBe(true);
    await autostart.setAutostartEnabled(false);
    await autostart.setAutostartEnabled(false);
    expect(await autostart.isAutostartEnabled()).toBe(false);
  });

  it('names the icon only where the desktop finds one, and copies none beside an installed one', async () => {
    const autostart = linux();
    const showsIcon = async () => {
      await autostart.setAutostartEnabled(true);
      return readFileSync(autostart.desktopFilePath, 'utf8').includes('Icon=');
    };
    expect(await showsIcon()).toBe(false);
    putFile('system/icons/hicolor/256x256/apps/orvane.png');
    expect(await showsIcon()).toBe(true);
    expect(existsSync(join(home, '.local'))).toBe(false);
  });

  it.each([
    ['an ordinary one', 'Exec=a', true],
    ['hidden', 'Hidden=TRUE', false],
    ['switched off', 'X-GNOME-Autostart-enabled = False', false],
    ['with a value that says nothing', 'X-GNOME-Autostart-enabled=yes', true],
    ['switched off in another group', '[Other]\nHidden=true', true],
    ['switched on again further down', 'Hidden=true\nHidden=false', true],
    ['switched off in a comment', '#Hidden=true', true],
  ])('understands what desktop tools make of an entry: %s', async (_name, lines, enabled) => {
    putFile('.config/autostart/orvane.desktop', `[Desktop Entry]\n${lines}\n`);
    expect(await linux().isAutostartEnabled()).toBe(enabled);
  });

  it('follows the program to a new place, unless the entry is off or right', async () => {
    const entry = () => readFileSync(linux().desktopFilePath, 'utf8');
    expect(await linux().syncAutostartEntry()).toBe(false);
    await linux().setAutostartEnabled(true);
    expect(await linux().syncAutostartEntry()).toBe(false);

    const moved = { command: ['/opt/orvane-2'] };
    expect(await linux({ ...moved, env: { NODE_ENV: 'development' } }).syncAutostartEntry()).toBe(false);
    expect(await linux(moved).syncAutostartEntry()).toBe(true);
    expect(entry()).toContain('Exec="/opt/orvane-2" --hidden');

    writeFileSync(linux().desktopFilePath, entry().replace('enabled=true', 'enabled=false'));
    expect(await linux().syncAutostartEntry()).toBe(false);
    expect(entry()).toContain('orvane-2');
  });

  it('has an application entry that names its windows, unless a package or the user has one', async () => {
    const place = 'applications/ai.marrowfin.Orvane.desktop';
    const own = join(home, '.local/share', place);
    const read = () => existsSync(own) && readFileSync(own, 'utf8');
    const installed = putFile(`system/${place}`);
    await linux().provideApplicationEntry();
    expect(read()).toBe(false);

    rmSync(installed);
    await linux({ icon: putFile('icon.png') }).provideApplicationEntry();
    expect(read()).toBe(`[Desktop Entry]
Type=Application
Name=Orvane
Comment=Voice dictation and AI agent
Exec="/opt/orvane"
Icon=orvane
Terminal=false
Categories=Utility;
StartupWMClass=Orvane
`);
    const moved = linux({ command: ['/opt/moved', 'a "b"'] });
    await moved.provideApplicationEntry();
    expect(read()).toContain('Exec="/opt/moved" "a \\"b\\""\n');
    putFile(`system/${place}`);
    await moved.provideApplicationEntry();
    expect(read()).toBe(false);
    rmSync(installed);
    await linux().provideApplicationEntry();
    const changed = String(read()).replace('Exec="/opt/orvane"', 'Exec=/home/me/with-proxy.sh');
    writeFileSync(own, changed);
    await moved.provideApplicationEntry();
    expect(read()).toBe(changed);
  });

  it('is understood by a real desktop, whatever the folder is called', () => {
    const program = putFile(
      'My "Tools" `a` $HOME \\ x/start',
      `#!/bin/sh\nprintf '%s|' "$@" > "${home}/heard"`,
    );
    chmodSync(program, 0o755);
    const entry = putFile(
      'a.desktop',
      `[Desktop Entry]\nType=Application\nName=A\nExec=${execValue([program, '100 %'])}\n`,
    );
    execFileSync('gio', ['launch', entry], { env: { ...process.env, HOME: home } });
    return expect
      .poll(() => existsSync(join(home, 'heard')) && readFileSync(join(home, 'heard'), 'utf8'))
      .toBe('100 %|--hidden|');
  });
});

it('starts at login what the user starts', () => {
  const program = { env: {}, execPath: '/usr/bin/node', script: '/a/main.mjs', source: home };
  expect(resolveLaunchCommand(program)).toEqual(['/usr/bin/node', '/a/main.mjs']);
  const start = putFile('scripts/start');
  expect(resolveLaunchCommand(program)).toEqual([start]);
  const packaged = { ...program, execPath: join(home, 'orvane-app') };
  expect(resolveLaunchCommand(packaged)).toEqual([start]);
  const launcher = putFile('orvane');
  expect(resolveLaunchCommand(packaged)).toEqual([launcher]);
  expect(resolveLaunchCommand({ ...packaged, env: { APPIMAGE: '/a/Orvane.AppImage' } })).toEqual([
    '/a/Orvane.AppImage',
  ]);
  // An installed package runs from links that are gone after an update
  const source = join(home, 'running/a');
  symlinkSync(dirname(putFile('running/a/package.json')), join(home, 'running/current'));
  expect(resolveLaunchCommand({ ...packaged, execPath: join(source, 'orvane-app'), source })).toEqual([
    launcher,
  ]);
});

describe('where the system keeps login items', () => {
  const started = (platform: 'darwin' | 'win32', item: LoginItemSettings, argv: string[] = []) => {
    const loginItems = { read: vi.fn(() => item), write: vi.fn() } satisfies LoginItems;
    const linux = new LinuxAutostart({ command: [], env: {}, home, icon: null });
    return {
      autoStart: new AutoStart({ platform, argv, linux, loginItems, logger: silentLogger }),
      loginItems,
    };
  };

  it.each<
    [
      string,
      'darwin' | 'win32',
      LoginItemSettings,
      [enabled: boolean, requiresApproval: boolean, mended: boolean],
    ]
  >([
    ['Windows', 'win32', { registered: true, willLaunch: true }, [true, false, false]],
    [
      'Windows, from before it started hidden',
      'win32',
      { registered: false, willLaunch: true },
      [true, false, true],
    ],
    [
      'Windows, switched off by the user',
      'win32',
      { registered: true, willLaunch: false },
      [false, false, false],
    ],
    ['macOS', 'darwin', { registered: true }, [true, false, false]],
    ['macOS, not allowed yet', 'darwin', { registered: true, requiresApproval: true }, [true, true, false]],
  ])('reads and mends them: %s', async (_name, platform, item, [enabled, requiresApproval, mended]) => {
    const { autoStart, loginItems } = started(platform, item);
    expect(await autoStart.getAutoStartState()).toEqual({ enabled, requiresApproval });
    await autoStart.syncAutoStartEntry();
    expect(loginItems.write.mock.calls).toEqual(mended ? [[true, ['--hidden']]] : []);
  });

  it.each([
    ['Windows, by the flag', 'win32', {}, ['--hidden'], true],
    ['Windows, by the user', 'win32', {}, [], false],
    ['macOS, by the system', 'darwin', { openedAtLogin: true }, [], true],
    ['macOS, by the user', 'darwin', {}, ['--hidden'], false],
  ] as const)('knows who started it: %s', (_name, platform, item, argv, hidden) => {
    const { autoStart } = started(platform, { registered: true, ...item }, [...argv]);
    expect(autoStart.wasLaunchedAtLoginHidden()).toBe(hidden);
  });
});

it('tells the windows what stands, and why a change failed', async () => {
  const { hub, call } = fakeHub();
  const linux = new LinuxAutostart({ command: ['/a'], env: {}, home, icon: null });
  const autoStart = new AutoStart({ platform: 'linux', argv: [], linux, logger: silentLogger });
  registerAutoStartChannels(hub, { autoStart, logger: silentLogger });
  expect(await call('setAutoStartEnabled', true)).toEqual({ success: true });
  expect(await call('getAutoStartEnabled')).toEqual({ enabled: true, requiresApproval: false });
  expect(await call('setAutoStartEnabled', false)).toEqual({ success: true });
  rmSync(join(home, '.config'), { recursive: true });
  putFile('.config');
  expect(await call('setAutoStartEnabled', true)).toMatchObject({ success: false, code: 'ENOTDIR' });
  expect(await call('getAutoStartEnabled')).toEqual({ enabled: false, requiresApproval: false });
});

describe('a restart', () => {
  const ending = {
    pid: 1,
    execPath: '/node',
    execArgv: ['--x'],
    argv: ['/main.mjs', '--hidden', '--log-level', 'debug'],
  };

  it('shows the application, however it was started', () => {
    expect(getRelaunchCommand(ending)).toEqual(['/node', '--x', '/main.mjs', '--log-level', 'debug']);
    expect(getRelaunchCommand({ ...ending, flag: '--hidden' }).at(-1)).toBe('--hidden');
    expect(getRelaunchCommand({ ...ending, starter: '/O.AppImage' })).toEqual([
      '/O.AppImage',
      '--log-level',
      'debug',
    ]);
  });

  it.each(['linux', 'win32'])('waits until the old process is gone on %s', async (platform) => {
    const script = putFile(
      'main.sh',
      `echo "$@" $ORVANE_API_URL $ORVANE_AUTH_URL $(cat) > "${home}/started"`,
    );
    // The build has brought the first along, and the next one may bring another
    vi.stubEnv(
      'ORVANE_RESOURCES',
      dirname(putFile('.env', 'ORVANE_API_URL=https://old\nORVANE_AUTH_URL=https://old\n')),
    );
    vi.stubEnv('ORVANE_API_URL', 'https://old');
    vi.stubEnv('ORVANE_AUTH_URL', 'https://chosen');
    const old = spawn('sleep', ['30']);
    relaunchOnceGone(
      {
        pid: old.pid ?? 0,
        execPath: '/bin/sh',
        execArgv: [],
        argv: [script, '--again'],
        unsealedKeys: { GROQ_API_KEY: 'gsk' },
      },
      platform,
    );
    await new Promise((resolve) => setTimeout(resolve, 400));
    expect(existsSync(join(home, 'started'))).toBe(false);
    old.kill();
    await expect
      .poll(() => attempt(() => readFileSync(join(home, 'started'), 'utf8'), ''))
      .toBe('--again --keys-on-stdin https://chosen {"GROQ_API_KEY":"gsk"}\n');
    vi.unstubAllEnvs();
  });
});

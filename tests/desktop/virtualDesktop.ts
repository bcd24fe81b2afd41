import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { promisify } from 'node:util';
import { delay } from '../../src/shared/async/delay.ts';
import { Scope } from '../../src/shared/async/scope.ts';

export interface VirtualDesktopOptions {
  width?: number;
  height?: number;
  /** Without one, windows cannot be see-through. */
  compositor?: boolean;
  /** A loudspeaker `vspeaker` and a microphone `vmic` that hears what `speak` plays. */
  sound?: boolean;
}

export interface VirtualDesktop {
  /** What a program needs to start on this desktop, with a home of its own. */
  readonly env: NodeJS.ProcessEnv;
  readonly home: string;
  /** Makes this process one of its programs as well, until the desktop stops. */
  enter(): void;
  /** Runs a program to its end and answers what it printed. */
  run(command: string, args?: string[]): Promise<string>;
  /** Starts a program that stays until it ends itself or the desktop stops. */
  start(command: string, args?: string[]): ChildProcess;
  /** Presses and releases a key, in xdotool's names: `F8`, `ctrl+v`. */
  key(name: string): Promise<void>;
  /** Waits until a window can be seen whose title or class holds this text. Answers its number. */
  window(name: string): Promise<string>;
  /** Writes the whole screen to a PNG file. */
  screenshot(path: string): Promise<void>;
  /** Plays a sound file into the microphone; settles when it has been heard. Needs `sound`. */
  speak(soundFile: string): Promise<void>;
  /** Ends the sound server, and settles when another one has the same devices. */
  restartSound(): Promise<void>;
  /** Ends every program that was started on this desktop and removes its home. */
  stop(): Promise<void>;
}

const MARK = 'ORVANE_VIRTUAL_DESKTOP';
const OUTSIDE_DESKTOP = /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XDG_.*|DBUS_.*|PULSE_.*|DESKTOP_.*|GDM.*)$/;
const execute = promisify(execFile);

// Whenever the tests run, it is early afternoon for them and for all they start: home has hours behind and ahead of it.
const hoursAhead = 14 - new Date().getUTCHours();
process.env.TZ = `Etc/GMT${hoursAhead > 0 ? '-' : '+'}${Math.abs(hoursAhead)}`; // these zones count the wrong way round

export async function startVirtualDesktop(options: VirtualDesktopOptions = {}): Promise<VirtualDesktop> {
  const { width = 1600, height = 900, compositor = true, sound = false } = options;
  const scope = new Scope();
  const home = await mkdtemp(join(tmpdir(), 'orvane-desktop-'));
  scope.onStop(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  scope.onStop(() => endMarkedProcesses(home));
  const [runtime, temporary] = [join(home, 'run'), join(home, 'tmp')];
  await Promise.all([mkdir(runtime, { mode: 0o700 }), mkdir(temporary)]);
  await hidePortals(join(home, '.local/share/dbus-1/services'));

  const env: NodeJS.ProcessEnv = {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !OUTSIDE_DESKTOP.test(name))),
    [MARK]: home,
    HOME: home,
    TMPDIR: temporary,
    XDG_RUNTIME_DIR: runtime,
    XDG_CONFIG_HOME: join(home, '.config'),
    XDG_DATA_HOME: join(home, '.local/share'),
    XDG_CACHE_HOME: join(home, '.cache'),
    XDG_SESSION_TYPE: 'x11',
    // On a machine with a network too, no start fetches a model or builds a server for minutes.
    ORVANE_DOWNLOAD_URL: 'http://127.0.0.1:9',
    SERVER_BUILD: 'quick',
    DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(runtime, 'bus')}`,
    PULSE_SERVER: `unix:${join(runtime, 'pulse/native')}`,
  };
  const run = async (command: string, args: string[] = []) =>
    (await execute(command, args, { env, maxBuffer: 64 << 20 })).stdout;
  const start = (command: string, args: string[] = []) => startOnDesktop(command, args, env);
  let soundServer: ChildProcess | undefined;
  const openSound = async () => {
    soundServer = startSound(start, runtime);
    await until('microphone', async () =>
      (await run('pactl', ['list', 'short', 'sources'])).includes('vmic\t'),
    );
    await run('pactl', ['set-default-source', 'vmic']);
    await run('pactl', ['set-default-sink', 'vspeaker']);
  };

  try {
    const server = startOnDesktop(
      'Xvfb',
      ['-displayfd', '3', '-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-noreset'],
      env,
    );
    env.DISPLAY = `:${await firstLine(server.stdio[3] as Readable)}`;
    start('dbus-daemon', ['--session', '--nofork', `--address=${env.DBUS_SESSION_BUS_ADDRESS}`]);
    start('openbox');
    if (compositor) start('picom', ['--backend', 'xrender', '--config', '/dev/null']);
    await Promise.all([
      until('window manager', async () =>
        (await run('xprop', ['-root', '_NET_SUPPORTING_WM_CHECK'])).includes('window id'),
      ),
      until('session bus', async () => (await readdir(runtime)).includes('bus')),
      compositor && until('compositor', () => hasCompositor(run)),
      sound && openSound(),
    ]);
    await run('hsetroot', ['-solid', '#3060a0']);
  } catch (failure) {
    await scope.stop();
    throw failure;
  }

  return {
    env,
    home,
    enter() {
      const before = { ...process.env };
      changeEnvironment(env);
      scope.onStop(() => changeEnvironment(before));
    },
    run,
    start,
    key: async (name) => void (await run('xdotool', ['key', name])),
    async window(name) {
      let found: string[] = [];
      await until(`window "${name}"`, async () => {
        found = (await run('xdotool', ['search', '--onlyvisible', name])).trim().split('\n');
        return true;
      });
      return found[0] ?? '';
    },
    screenshot: async (path) => void (await run('import', ['-window', 'root', `png24:${path}`])),
    speak: async (soundFile) => void (await run('paplay', ['-d', 'vmicpipe', soundFile])),
    async restartSound() {
      if (soundServer?.kill()) await once(soundServer, 'exit');
      await openSound();
    },
    stop: () => scope.stop(),
  };
}

function changeEnvironment(next: NodeJS.ProcessEnv): void {
  for (const name of Object.keys(process.env)) if (!(name in next)) delete process.env[name];
  Object.assign(process.env, next);
}

/** Some machines have them, others do not, and their file system outlives the desktop. A test starts what it needs. */
async function hidePortals(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  for (const name of ['org.freedesktop.portal.Desktop', 'org.freedesktop.portal.Documents']) {
    await writeFile(join(folder, `${name}.service`), `[D-BUS Service]\nName=${name}\nExec=/bin/false\n`);
  }
}

/** `setpriv` ends the program with this process, so that even a killed test run leaves nothing behind. */
function startOnDesktop(command: string, args: string[], env: NodeJS.ProcessEnv): ChildProcess {
  return spawn('setpriv', ['--pdeathsig', 'KILL', command, ...args], {
    env,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
}

function startSound(start: VirtualDesktop['start'], runtime: string): ChildProcess {
  const modules = [
    `module-native-protocol-unix auth-anonymous=1 socket=${join(runtime, 'pulse/native')}`,
    // Else an idle sink works two seconds ahead, and a recording that has just begun misses what is played in them.
    'module-null-sink sink_name=vspeaker norewinds=1',
    'module-null-sink sink_name=vmicpipe norewinds=1',
    'module-remap-source master=vmicpipe.monitor source_name=vmic source_properties=device.description=VirtualMic',
  ];
  return start('pulseaudio', [
    '--daemonize=no',
    '--exit-idle-time=-1',
    '-n',
    ...modules.flatMap((module) => ['-L', module]),
  ]);
}

async function hasCompositor(run: VirtualDesktop['run']): Promise<boolean> {
  // picom owns a window by its own name as soon as it paints
  return (await run('xwininfo', ['-root', '-tree'])).includes('"picom"');
}

async function firstLine(stream: Readable): Promise<string> {
  let text = '';
  for await (const part of stream) {
    text += part;
    if (text.includes('\n')) return text.trim();
  }
  throw new Error('The display server did not start');
}

async function until(what: string, ready: () => Promise<boolean>): Promise<void> {
  for (const end = Date.now() + 30_000; Date.now() < end; await delay(20)) {
    if (await ready().catch(() => false)) return;
  }
  throw new Error(`The ${what} of the virtual desktop did not start`);
}

/** Programs started by programs carry the mark in their environment too. */
async function endMarkedProcesses(home: string): Promise<void> {
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    for (let round = 0; round < 20; round++) {
      const pids = await markedProcesses(home);
      if (pids.length === 0) return;
      if (round === 0) for (const pid of pids) endProcess(pid, signal);
      await delay(25);
    }
  }
}

async function markedProcesses(home: string): Promise<number[]> {
  const pids = (await readdir('/proc')).map(Number).filter((pid) => pid > 0 && pid !== process.pid);
  const marked = await Promise.all(
    pids.map(async (pid) =>
      (await readFile(`/proc/${pid}/environ`, 'latin1').catch(() => '')).includes(`${MARK}=${home}\0`),
    ),
  );
  return pids.filter((_, index) => marked[index]);
}

function endProcess(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // it has ended by itself
  }
}

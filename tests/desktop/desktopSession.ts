import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { promisify } from 'node:util';
import { delay } from '../../src/shared/async/delay.ts';
import { Scope } from '../../src/shared/async/scope.ts';

/** A user's session, and the programs that run in it. */
export interface DesktopSession {
  /** What a program needs to start in it, with a home of its own. */
  readonly env: NodeJS.ProcessEnv;
  readonly home: string;
  /** Makes this process one of its programs as well, until the session stops. */
  enter(): void;
  /** Runs a program to its end and answers what it printed. */
  run(command: string, args?: string[]): Promise<string>;
  /** Starts a program that stays until it ends itself or the session stops. */
  start(command: string, args?: string[]): ChildProcess;
  /** Plays a sound file into the microphone; settles when it has been heard. */
  speak(soundFile: string): Promise<void>;
  /** Ends every program that was started in it and removes its home. */
  stop(): Promise<void>;
}

/** What every desktop lets a user do. */
export interface Desktop extends DesktopSession {
  /** Presses and releases a key, in xdotool's names: `F8`, `ctrl+v`. */
  key(name: string): Promise<void>;
  /** Writes the whole screen to a PNG file. */
  screenshot(path: string): Promise<void>;
}

const MARK = 'ORVANE_VIRTUAL_DESKTOP';
const OUTSIDE_DESKTOP = /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XDG_.*|DBUS_.*|PULSE_.*|DESKTOP_.*|GDM.*)$/;
const execute = promisify(execFile);

// Whenever the tests run, it is early afternoon for them and for all they start: home has hours behind and ahead of it.
const hoursAhead = 14 - new Date().getUTCHours();
process.env.TZ = `Etc/GMT${hoursAhead > 0 ? '-' : '+'}${Math.abs(hoursAhead)}`; // these zones count the wrong way round

/** Without display, buses and sound, which each desktop has in its own way. */
export async function openSession(environment: NodeJS.ProcessEnv): Promise<DesktopSession> {
  const scope = new Scope();
  const home = await mkdtemp(join(tmpdir(), 'orvane-desktop-'));
  scope.onStop(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  scope.onStop(() => endMarkedProcesses(home));
  const [runtime, temporary] = [join(home, 'run'), join(home, 'tmp')];
  await Promise.all([mkdir(runtime, { mode: 0o700 }), mkdir(temporary)]);

  const env: NodeJS.ProcessEnv = {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !OUTSIDE_DESKTOP.test(name))),
    [MARK]: home,
    HOME: home,
    TMPDIR: temporary,
    XDG_RUNTIME_DIR: runtime,
    XDG_CONFIG_HOME: join(home, '.config'),
    XDG_DATA_HOME: join(home, '.local/share'),
    XDG_CACHE_HOME: join(home, '.cache'),
    // On a machine with a network too, no start fetches a model or builds a server for minutes.
    ORVANE_DOWNLOAD_URL: 'http://127.0.0.1:9',
    SERVER_BUILD: 'quick',
    DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(runtime, 'bus')}`,
    PULSE_SERVER: `unix:${join(runtime, 'pulse/native')}`,
    ...environment,
  };
  const run = async (command: string, args: string[] = []) =>
    (await execute(command, args, { env, maxBuffer: 64 << 20 })).stdout;

  return {
    env,
    home,
    enter() {
      const before = { ...process.env };
      changeEnvironment(env);
      scope.onStop(() => changeEnvironment(before));
    },
    run,
    start: (command, args = []) => startInSession(command, args, env),
    speak: async (soundFile) => void (await run('paplay', ['-d', 'vmicpipe', soundFile])),
    stop: () => scope.stop(),
  };
}

function changeEnvironment(next: NodeJS.ProcessEnv): void {
  for (const name of Object.keys(process.env)) if (!(name in next)) delete process.env[name];
  Object.assign(process.env, next);
}

/** `setpriv` ends the program with this process, so that even a killed test run leaves nothing behind. */
function startInSession(command: string, args: string[], env: NodeJS.ProcessEnv): ChildProcess {
  return spawn('setpriv', ['--pdeathsig', 'KILL', command, ...args], {
    env,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
}

/** Of what an X server tells: its display's number. */
export async function firstLine(stream: Readable): Promise<string> {
  let text = '';
  for await (const part of stream) {
    text += part;
    if (text.includes('\n')) return text.trim();
  }
  throw new Error('The display server did not start');
}

export async function untilReady(what: string, ready: () => Promise<boolean>): Promise<void> {
  for (const end = Date.now() + 90_000; Date.now() < end; await delay(20)) {
    if (await ready().catch(() => false)) return;
  }
  throw new Error(`The ${what} of the desktop did not start`);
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

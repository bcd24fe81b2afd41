/*
 * Exercises the process helpers against real shells, sockets and files, so most tests need a Unix
 * shell and some run on Linux only. Each test gets a fresh folder, and what it starts through
 * `launch` goes on a shared list that is emptied by force afterwards; what it starts with plain
 * `spawn` it has to kill itself. Where timing matters, a test first waits for a line of output,
 * which proves that the program has got far enough to be signalled. Platform choices, such as the
 * temporary folder on Windows, are checked through passed-in values instead and run anywhere.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { containerShare } from './availableParallelism.ts';
import { resolveBundledBinary } from './binaryResolver.ts';
import { resolveBinaryPath } from './helperPrograms.ts';
import { childEnvironment, launchChild } from './launchChild.ts';
import { findAvailablePort, isPortAvailable, mayListen } from './ports.ts';
import { runProgram } from './runProgram.ts';
import { chooseTempDir } from './safeTempDir.ts';
import { setupProductionPath } from './setupProductionPath.ts';
import { SidecarPidFiles } from './sidecarPidFiles.ts';
import { isProcessAlive, reapStaleSidecars, waitForExit } from './sidecarReaper.ts';
import { SidecarRegistry } from './sidecarRegistry.ts';
import { killProcess, killProcessGroup, wasStoppedDeliberately } from './stopProcess.ts';

let folder: string;
const children: ChildProcess[] = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-processes-test-'));
});
afterEach(() => {
  // `splice(0)` empties the list while handing over its children, so the next test does not signal
  // them again. SIGKILL is needed because some of these scripts ignore SIGTERM.
  for (const child of children.splice(0)) killProcessGroup(child, 'SIGKILL');
  rmSync(folder, { recursive: true, force: true });
});

function launch(program: string, args: string[], options = {}): ChildProcess {
  // The options come last, so a caller that wants to read output replaces the `ignore` given here.
  const child = launchChild(program, args, { stdio: 'ignore', ...options });
  children.push(child);
  return child;
}
const file = (path: string, mode = 0o755) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
  // A separate chmod sets the mode exactly; one passed while creating the file would be cut by the
  // umask.
  chmodSync(path, mode);
  return path;
};

describe('the environment of a child', () => {
  test('holds everything but the provider keys, also those a caller lays over it', () => {
    const own = {
      PATH: '/bin',
      OPENAI_API_KEY: 'a',
      CORTI_CLIENT_ID: 'b',
      ORVANE_CHANNEL: 'dev',
      HOME: '/h',
    };
    // `toEqual` treats an undefined property like a missing one, so the HOME entry shows that the
    // caller's undefined has displaced `/h`. The GROQ key comes from the overlay, the OPENAI and
    // CORTI ones from the base.
    expect(childEnvironment({ GROQ_API_KEY: 'c', HOME: undefined, TEMP: '/t' }, own)).toEqual({
      PATH: '/bin',
      ORVANE_CHANNEL: 'dev',
      HOME: undefined,
      TEMP: '/t',
    });
  });
});

describe('running a program to its end', () => {
  test('tells its code, its output and what it made of its input', async () => {
    // `cat` ends only because the input is closed after `given`. A code other than zero still
    // counts as ending by itself; `error` is kept for a failed start.
    expect(await runProgram('sh', ['-c', 'cat; echo bad >&2; exit 3'], { input: 'given' })).toEqual({
      ended: 'itself',
      code: 3,
      stdout: 'given',
      stderr: 'bad\n',
      error: null,
    });
  });

  test('answers, rather than fails, when the program is missing', async () => {
    const outcome = await runProgram('no-such-program', []);
    expect([outcome.ended, outcome.error?.code]).toEqual(['not-started', 'ENOENT']);
  });

  test('is over at its time limit, even when a grandchild holds the output open', async () => {
    // The shell is still in `wait` after a second, so it has no exit code and the outcome is a
    // timeout. What it printed before is kept.
    const outcome = await runProgram('sh', ['-c', 'sleep 9 & echo half; wait'], { timeoutMs: 1000 });
    expect(outcome).toMatchObject({ ended: 'timeout', code: null, stdout: 'half\n' });
  });

  test('went well when only a grandchild is left at its time limit', async () => {
    // Without `wait` the shell exits at once, yet `close` does not come while the sleep holds the
    // pipe. The time limit then finds exit code 0 already set and reports that instead of a
    // timeout.
    const outcome = await runProgram('sh', ['-c', 'sleep 9 & echo done'], { timeoutMs: 1000 });
    expect(outcome).toMatchObject({ ended: 'itself', code: 0, stdout: 'done\n' });
  });

  test('has not run out of time where only this process was too busy to hear of its end', async () => {
    const running = runProgram('echo', ['done'], { timeoutMs: 50 });
    // Blocks this thread for a second, far beyond the 50 ms limit, while `echo` finishes. The
    // overdue timer fires first afterwards; `runProgram` puts the kill off with `setImmediate`, so
    // that the waiting output and exit are handled before it.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000);
    expect(await running).toMatchObject({ ended: 'itself', code: 0, stdout: 'done\n' });
  });

  test('keeps a part of what a program prints without end', async () => {
    const { ended, stdout } = await runProgram('yes', [], { timeoutMs: 200 });
    expect([ended, stdout.slice(0, 4)]).toEqual(['timeout', 'y\ny\n']);
    // The limit is 64 MiB, but a piece is kept whole if the count was below the limit before it.
    // The result can thus go over by a part of one piece, for which the extra MiB leaves room.
    expect(stdout.length).toBeLessThan(65 << 20);
  });

  test('starts nothing for a signal that has fired, and stops with one that fires later', async () => {
    const marker = join(folder, 'started');
    expect((await runProgram('touch', [marker], { signal: AbortSignal.abort() })).ended).toBe('signal');
    // The marker would exist if the program had run even briefly; the outcome alone could not tell
    // that.
    expect(existsSync(marker)).toBe(false);
    expect((await runProgram('sleep', ['5'], { signal: AbortSignal.timeout(100) })).ended).toBe('signal');
  });
});

describe('stopping a child', () => {
  test('marks the stop, and reaches what the child started when it leads a group', async () => {
    // `$!` is the id of the background sleep, and `detached` makes the shell the leader of a group
    // that the sleep belongs to. Killing the shell alone would leave the sleep running.
    const leader = launch('sh', ['-c', 'sleep 60 & echo $!; wait'], {
      detached: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const [line] = await once(leader.stdout as NonNullable<typeof leader.stdout>, 'data');
    killProcessGroup(leader);
    await once(leader, 'close');
    expect(await waitForExit(Number(line), 1000)).toBe(true);
    expect(wasStoppedDeliberately(leader)).toBe(true);
  });

  test('leaves a child alone that has ended by itself', async () => {
    const child = launch('true', []);
    await once(child, 'close');
    killProcess(child);
    expect(wasStoppedDeliberately(child)).toBe(false);
  });
});

describe('local ports', () => {
  test.each(['0.0.0.0', '127.0.0.1', '::1'])('a port held on %s is taken', async (host) => {
    // Port 0 lets the system pick a free one. `::1` is not among the probed addresses; the probe
    // on `::` collides with it.
    const server = createServer().listen(0, host);
    await once(server, 'listening');
    const { port } = server.address() as { port: number };
    expect(await isPortAvailable(port)).toBe(false);
    await expect(findAvailablePort(port, port)).rejects.toThrow(
      `No available ports in range ${port}-${port}`,
    );
    server.close();
    await once(server, 'close');
    expect(await findAvailablePort(port, port)).toBe(port);
  });

  test.runIf(process.platform === 'linux')('a port whose connections linger is the last choice', async () => {
    // At most 19499, so the range up to 19500 below holds at least one other candidate.
    const port = await findAvailablePort(19_400, 19_499);
    // The side that closes first keeps the lingering connection, so the server has to end it. The
    // client's `resume` discards the input, without which it would not reach its own `close`.
    const server = createServer((connection) => connection.end()).listen(port, '127.0.0.1');
    await once(server, 'listening');
    await once(connect(port, '127.0.0.1').resume(), 'close');
    await once(server.close(), 'close');
    expect(await findAvailablePort(port, 19_500)).toBeGreaterThan(port);
    // Lingering only moves a port to the back: alone in its range, it is still chosen.
    expect(await findAvailablePort(port, port)).toBe(port);
  });
});

test('no program that has ended listens, whoever answers on its port', async () => {
  // `exec` turns the shell into a sleep that never collects its ended child, so `true` stays in
  // the process table as a zombie. Its id still exists, and only its state tells that it has
  // ended.
  const parent = spawn('sh', ['-c', 'true & echo $!; exec sleep 9']);
  const unburied = Number(String((await once(parent.stdout, 'data'))[0]));
  const listens = () => mayListen(unburied, 9);
  await expect.poll(listens).toBe(false);
  parent.kill();
  await once(parent, 'close');
  // Once collected, the process has no entry at all, which must also count as ended. The next line
  // asks about a living process that simply does not listen on port 9.
  expect(await mayListen(parent.pid, 9)).toBe(false);
  expect(await mayListen(process.pid, 9)).toBe(false);
});

test.runIf(process.platform === 'linux')(
  'a program that overlooks a gentle signal ends with the service as well',
  async () => {
    const service = `
      import { launchChild } from '${import.meta.dirname}/launchChild.ts';
      const deaf = ['-c', 'trap "" TERM; echo $$; exec sleep 20'];
      launchChild('sh', deaf, { stdio: 'inherit', endsWithService: true });
    `;
    const parent = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '--eval', service]);
    const pid = Number(String((await once(parent.stdout, 'data'))[0]));
    // SIGKILL gives the service no chance to clean up. The sleep would last 20 seconds, so its end
    // within 5 is not a natural one.
    parent.kill('SIGKILL');
    expect(await waitForExit(pid, 5000)).toBe(true);
  },
);

describe('programs that come with the application', () => {
  test('servers are taken from the installation first, native helpers from the source tree', () => {
    const folders = { resources: join(folder, 'installed'), source: join(folder, 'tree') };
    const installed = file(join(folder, 'installed/bin/tool'));
    const built = file(join(folder, 'tree/resources/bin/tool'));
    expect(resolveBinaryPath('tool', folders)).toBe(installed);
    expect(resolveBundledBinary('tool', 'test', { folders })).toBe(built);
    // Without its execute bit the built helper is passed over and the installed one found.
    chmodSync(built, 0o644);
    expect(resolveBundledBinary('tool', 'test', { folders })).toBe(installed);
    expect(resolveBinaryPath('other', folders)).toBe(null);
  });

  test('those of the system are found by an application that was started from the desktop of a Mac', () => {
    const env = { PATH: '/own:/usr/bin' };
    setupProductionPath(env, 'darwin');
    // The user's own entries keep their place at the front, and `/usr/bin`, already there, is not
    // added again.
    expect(env.PATH).toBe('/own:/usr/bin:/usr/local/bin:/opt/homebrew/bin:/bin:/usr/sbin:/sbin');
  });

  // A share is rounded up: 150000 / 100000 is 1.5 and gives 2. No quota, or no text at all, means
  // no limit.
  test.each([
    ['200000 100000\n', 2],
    ['150000 100000\n', 2],
    ['max 100000\n', Number.POSITIVE_INFINITY],
    ['', Number.POSITIVE_INFINITY],
  ])('a container with the quota %j may use %d processors', (cpuMax, processors) => {
    expect(containerShare(cpuMax)).toBe(processors);
  });
});

describe('the temporary folder', () => {
  const choose = (platform: NodeJS.Platform, systemTemp: string, environment = {}, refused: string[] = []) =>
    chooseTempDir({
      platform,
      systemTemp,
      environment,
      createFolder: (path) => {
        if (refused.includes(path)) throw new Error('refused');
      },
    });

  // The order of fallbacks on Windows: a plain system folder, then ProgramData, then the root of
  // the drive, and at last the system folder despite its blank. Other platforms keep theirs
  // whatever it contains.
  test.each([
    ['linux', '/tmp/Zoë B', {}, [], '/tmp/Zoë B'],
    ['win32', 'C:\\Temp', {}, [], 'C:\\Temp'],
    ['win32', 'C:\\Users\\Zoë\\Temp', {}, [], 'C:\\ProgramData\\Orvane\\temp'],
    ['win32', 'C:\\Users\\A B\\Temp', { ProgramData: 'D:\\PD' }, [], 'D:\\PD\\Orvane\\temp'],
    ['win32', 'C:\\A B', {}, ['C:\\ProgramData\\Orvane\\temp'], 'C:\\Orvane\\temp'],
    ['win32', 'C:\\A B', {}, ['C:\\ProgramData\\Orvane\\temp', 'C:\\Orvane\\temp'], 'C:\\A B'],
  ] as const)('on %s with %s', (platform, systemTemp, environment, refused, expected) => {
    expect(choose(platform, systemTemp, environment, [...refused])).toBe(expected);
  });
});

describe('the registry of helpers', () => {
  test('waits for all stops at once, up to its deadline, whatever one of them does', async () => {
    const registry = new SidecarRegistry({ logger: silentLogger, deadlineMs: 150 });
    const stopped: string[] = [];
    registry.register('broken', () => Promise.reject(new Error('no')));
    registry.register('endless', () => new Promise(() => undefined));
    registry.register('quick', async () => stopped.push('quick'));
    const start = Date.now();
    await registry.shutdownAll();
    expect(stopped).toEqual(['quick']);
    // `endless` never settles, so only the deadline of 150 ms can end the wait; 5 ms are allowed
    // for the rounding of clocks.
    expect(Date.now() - start).toBeGreaterThanOrEqual(145);
  });
});

describe('helpers left behind by a crash', () => {
  const reap = (pidFiles: SidecarPidFiles) =>
    reapStaleSidecars({ logger: silentLogger, pidFiles, sigtermGraceMs: 300, sigkillGraceMs: 1000 });
  /** A process that shows `name` in its command line and, if told so, ignores the gentle signal. */
  async function leftover(name: string, stubborn = false): Promise<ChildProcess> {
    // The trap is set before `up` is printed, so whoever has read that line can rely on it. The
    // argument after the script becomes `$0` and thereby shows in the command line.
    const script = `${stubborn ? 'trap "" TERM;' : ''} echo up; while :; do sleep 0.05; done`;
    const child = launch('bash', ['-c', script, name], { stdio: ['ignore', 'pipe', 'ignore'] });
    await once(child.stdout as NonNullable<typeof child.stdout>, 'data');
    return child;
  }

  test('are ended, by force if need be, and other programs with a reused id are not', async () => {
    const pidFiles = new SidecarPidFiles(folder);
    const gentle = await leftover('/opt/whisper-server-linux-x64');
    const stubborn = await leftover('/opt/llama-server', true);
    const stranger = await leftover('/usr/bin/editor');
    pidFiles.write('whisper', gentle.pid);
    pidFiles.write('llama', stubborn.pid);
    pidFiles.write('qdrant', stranger.pid);
    pidFiles.write('unknown', stranger.pid);
    const reaping = reap(pidFiles);
    // A dictation does not wait for that, and its server leaves a note of its own.
    pidFiles.write('llama', 4242);
    await reaping;
    expect([gentle, stubborn, stranger].map(({ pid }) => isProcessAlive(Number(pid)))).toEqual([
      false,
      false,
      true,
    ]);
    // The notes of the stranger are gone too, although it lives on: a note that no longer fits its
    // process is of no use.
    expect(pidFiles.readAll()).toEqual([{ name: 'llama', pid: 4242 }]);
  });

  test('are read from whole, positive process ids only', () => {
    const pidFiles = new SidecarPidFiles(folder);
    for (const pid of [undefined, 12.5]) pidFiles.write('absent', pid);
    // An unusable id leaves not even the subfolder behind. The valid write below creates it, which
    // the hand-written notes rely on.
    expect(readdirSync(folder)).toEqual([]);
    pidFiles.write('good', 1);
    const notes = {
      'line.pid': '4242\n',
      'zero.pid': '0',
      'minus.pid': '-5',
      'word.pid': 'abc',
      'empty.pid': '',
      other: '7',
    };
    for (const [name, text] of Object.entries(notes)) writeFileSync(join(folder, 'sidecar-pids', name), text);
    expect(pidFiles.readAll()).toEqual([
      { name: 'good', pid: 1 },
      { name: 'line', pid: 4242 },
    ]);
    pidFiles.clear('good');
    // Clearing a note that is already gone must not throw.
    pidFiles.clear('good');
    expect(existsSync(join(folder, 'sidecar-pids/good.pid'))).toBe(false);
  });
});

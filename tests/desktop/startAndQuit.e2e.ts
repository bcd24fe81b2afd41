/*
 * Starts the built application as a process of its own, in many good and bad conditions, and
 * judges it from outside: by its log, its exit code, its windows and the processes that remain.
 * One virtual desktop with one prepared home serves all tests, so files in it pass from one test
 * to the next unless a test names another folder. Each test has to end its application, since a
 * launch beside a running one only hands over to that one and exits.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import { bridgeTable } from '../../src/shared/bridge/index.ts';
import { runningOn, startApplication, startWithCommand } from './application.ts';
import { prepareHome } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const READY = 'Pill ready';
let desktop: VirtualDesktop;

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  await prepareHome(desktop);
});
afterAll(() => desktop.stop());

/** The desktop itself, and what its bus has started. */
const NOT_OURS = /^(\S*\/)?(Xvfb|dbus-daemon|openbox|picom|ps) |DBUS_STARTER/;

/** Programs that the application has started and that still run: they inherit the desktop's environment. */
async function leftovers(): Promise<string[]> {
  // The option e prints the environment behind each command, and ww keeps long lines from being
  // cut, without which HOME could be missing from them.
  const all = (await desktop.run('ps', ['axeww', '-o', 'args'])).split('\n');
  // The space behind the path keeps out homes whose path merely begins with this one.
  const ours = all.filter((line) => line.includes(`HOME=${desktop.home} `) && !NOT_OURS.test(line));
  // Everything from the first variable on is cut off, so a failure shows only commands: "program
  // --log-level=debug HOME=/x LANG=C" becomes "program --log-level=debug". The option stays, as
  // its dashes do not fit the pattern.
  return ours.map((line) => line.replace(/ \w+=.*/, ''));
}

async function nothingLeft(): Promise<void> {
  // This is polled because child processes may need a moment to end after their parent.
  await expect.poll(leftovers).toEqual([]);
}

it('shows the pill, has a handler for all that a window can send, ends when asked and leaves nothing running', async () => {
  const application = startApplication(desktop, ['--log-level=debug']);
  await application.waitFor('Orvane has started');
  // The list of unhandled messages has to be logged and empty. If the line is missing, the value
  // is undefined and the test fails as well.
  expect(application.log.match(/without a handler: (.*)/)?.[1]).toBe('[]');
  expect(await application.quit()).toBe(0);
  await nothingLeft();
});

it('leaves a database behind that is whole without the files beside it, and that no other account can read', async () => {
  const userData = join(desktop.env.XDG_CONFIG_HOME ?? '', 'Orvane');
  // The folder is opened to others first, so the mode 0700 at the end must be the work of the
  // application.
  chmodSync(userData, 0o755);
  const application = startApplication(desktop);
  await application.waitFor(READY);
  expect(await application.quit()).toBe(0);
  // SQLite may keep -wal and -shm files beside a database that is in use. After a clean end only
  // the database itself may be left.
  expect(readdirSync(userData).filter((file) => file.startsWith('transcriptions.db'))).toEqual([
    'transcriptions.db',
  ]);
  expect(statSync(userData).mode & 0o777).toBe(0o700);
});

it('is built with a sender for every push that a window can hear', () => {
  // This reads the built program, so the application has to be built before the test runs.
  const folder = new URL('../../dist/service/', import.meta.url);
  const files = readdirSync(folder).filter((file) => file.endsWith('.mjs'));
  const program = files.map((file) => readFileSync(new URL(file, folder), 'utf8')).join('\n');
  // The table names a push without quotes. The streaming providers share their senders, which put the name together.
  const isSent = (name: string) =>
    program.includes(`"${name}"`) ||
    program.includes(`\`${name.replace(/^on(AssemblyAi|Corti|Deepgram|Gemini)/, 'on$${provider}')}\``);
  // A table entry counts as a push when its kind is none of these three, so an entry of a new kind
  // is checked too.
  const pushes = Object.entries(bridgeTable).filter(
    ([, { kind }]) => !['request', 'send', 'local'].includes(kind),
  );
  expect(pushes.map(([name]) => name).filter((name) => !isSent(name))).toEqual([]);
});

// The delays reach different stages of the start. Only the leftovers are checked, not the exit
// code.
it.each([20, 150, 300, 450])('ends cleanly when asked %i ms into its start', async (milliseconds) => {
  const application = startApplication(desktop);
  await delay(milliseconds);
  await application.quit();
  await nothingLeft();
});

it('hands a second launch over to the first, which then opens its control panel', async () => {
  // The first one starts minimized, so the control panel that appears later is owed to the second
  // launch.
  const first = startApplication(desktop, [], { START_MINIMIZED: 'true' });
  await first.waitFor(READY);
  const second = startApplication(desktop);
  expect(await second.ended()).toBe(0);
  expect(second.log).toContain('is running already');
  await desktop.window('orvane-control-panel');
  expect(await first.quit()).toBe(0);
});

it('comes back behind the window that its user goes on writing in', async () => {
  const editor = desktop.start('mousepad', ['--disable-server', join(desktop.home, 'letter.txt')]);
  const letter = await desktop.window('letter.txt');
  const application = startApplication(desktop, ['--reopen-unfocused']);
  const panel = await desktop.window('orvane-control-panel');
  const fromBelow = async () => {
    const [, numbers = ''] = (await desktop.run('xprop', ['-root', '_NET_CLIENT_LIST_STACKING'])).split('#');
    // xprop lists the windows from the bottom to the top, in hexadecimal, while the ids to compare
    // are decimal: " 0x1400003" becomes "20971523".
    const windows = numbers.split(',').map((number) => String(Number(number)));
    return windows.filter((window) => window === letter || window === panel);
  };
  // The panel comes first and so lies below the letter, although it was opened later.
  await expect.poll(fromBelow).toEqual([panel, letter]);
  await application.quit();
  editor.kill();
});

it('goes on when nobody reads its log any more', async () => {
  const first = startApplication(desktop, ['--log-level=debug', '--hidden']);
  await first.waitFor(READY);
  // With the reading ends closed, whatever the application logs from now on fails to be written.
  // The second launch below gives it work to do in that state.
  first.process.stdout?.destroy();
  first.process.stderr?.destroy();
  expect(await startApplication(desktop).ended()).toBe(0);
  await desktop.window('orvane-control-panel');
  expect(await first.quit()).toBe(0);
});

it('starts again after it was killed', async () => {
  const first = startApplication(desktop);
  await first.waitFor(READY);
  first.process.kill('SIGKILL');
  await first.ended();
  // A killed process cannot clean up, so its children have to end by themselves before the second
  // start.
  await nothingLeft();
  const second = startApplication(desktop);
  await second.waitFor(READY);
  await second.quit();
  await nothingLeft();
});

it('starts again by itself when its browser is killed, and says why it ends when that happens twice', async () => {
  const first = startApplication(desktop);
  await first.waitFor('Control panel shown');
  // Only chromium processes whose parent is the given service are killed, so the service itself
  // lives on to notice it.
  const killBrowser = (service?: number) => desktop.run('pkill', ['-KILL', '-P', `${service}`, 'chromium']);
  await killBrowser(first.process.pid);
  // The first service ends with code 1, and the panel that appears next belongs to a successor
  // that nobody here has started. Its process id is unknown, which is why runningOn is asked for
  // it.
  expect(await first.ended()).toBe(1);
  await desktop.window('orvane-control-panel');
  await killBrowser((await runningOn(desktop))[0]);
  // The second loss brings up the error box instead of another start. Closing its window lets the
  // application end.
  await desktop.run('xdotool', ['windowkill', await desktop.window('Orvane Startup Error')]);
  await nothingLeft();
});

it('starts with a settings file that makes no sense', async () => {
  const userData = join(desktop.env.XDG_CONFIG_HOME ?? '', 'Orvane');
  mkdirSync(userData, { recursive: true });
  writeFileSync(join(userData, '.env'), Buffer.from([0, 255, 61, 10, 61, 61, 10, 200]));
  const application = startApplication(desktop);
  await application.waitFor(READY);
  expect(await application.quit()).toBe(0);
});

it('says in a box why it cannot start, here with the database of a newer version, and ends', async () => {
  // The database lies in a configuration folder of its own, so the shared one stays usable for the
  // other tests.
  const userData = join(desktop.home, 'newer');
  mkdirSync(join(userData, 'Orvane'), { recursive: true });
  const database = new Database(join(userData, 'Orvane', 'transcriptions.db'));
  // SQLite keeps this number in the database file for the program's own use. At 9999 it is meant
  // to lie above what the application knows.
  database.pragma('user_version = 9999');
  database.close();
  const application = startApplication(desktop, [], { XDG_CONFIG_HOME: userData });
  const box = await desktop.window('Orvane Startup Error');
  // The box has to be active before Return is pressed, or the key would go to another window.
  await desktop.run('xdotool', ['windowactivate', '--sync', box]);
  await desktop.key('Return');
  expect(await application.ended()).toBe(1);
  expect(application.log).toContain('written by a newer version of Orvane');
  await nothingLeft();
});

// The first case names no display, the second one names a display that is not there. Both must end
// with the same explanation and without asking for a report.
it.each(['', ':4711'])('says where it can start when there is no display (%j)', async (DISPLAY) => {
  const application = startApplication(desktop, [], { DISPLAY });
  expect(await application.ended()).toBe(1);
  expect(application.log).toContain('Orvane cannot reach a desktop');
  expect(application.log).not.toContain('Please report');
});

it.each([
  ['ro', 'Orvane cannot write into its folder'],
  ['size=4m', 'The disk is full'],
])('says what is wrong with the disk (%s) at the very first start', async (disk, text) => {
  // The shell gets the mount options as $0 and the program with its arguments as "$@". An empty
  // file system covers the configuration folder, so this is a first start, and exec puts the
  // application in the place of the shell.
  const onDisk = 'mount -t tmpfs -o "$0" tmpfs "$XDG_CONFIG_HOME" && exec "$@"';
  const program = new URL('../../dist/service/main.mjs', import.meta.url).pathname;
  // The mount is made in a namespace of its own, where the user counts as root. It needs no real
  // root rights, is not seen by the rest of the desktop and goes away with the process.
  const inItsWorld = ['unshare', '--user', '--map-root-user', '--mount', 'sh', '-c', onDisk, disk];
  const application = startWithCommand([...inItsWorld, process.execPath, program])(desktop);
  await desktop.run('xdotool', ['windowkill', await desktop.window('Orvane Startup Error')]);
  expect(await application.ended()).toBe(1);
  expect(application.log).toContain(text);
});

// The one way to drive the whole application: start it as a user does, reach its windows, call its bridge.
import { readdirSync, statSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { type Browser, chromium, type Page } from 'playwright-core';
import { delay } from '../../src/shared/async/delay.ts';
import type { Bridge } from '../../src/shared/bridge/index.ts';
import { type WindowRole, windowRoleOf } from '../../src/shared/windows/windowRole.ts';
import type { StoredSettings } from '../../src/window/settings/table/index.ts';
import { type Application, startApplication, startWithCommand, startWithScript } from './application.ts';
import type { Desktop } from './desktopSession.ts';
import { storeForPages } from './pageStorage.ts';
import type { VirtualDesktop } from './virtualDesktop.ts';

export interface HomeOptions {
  /** `finished` unless told otherwise; `as-it-is` leaves it to what earlier starts in this home did. */
  firstRun?: 'finished' | 'as-it-is';
  /** Rows of the settings table, as the user had chosen them before. */
  settings?: Partial<StoredSettings>;
  /** Other entries of the windows' storage. */
  storage?: Record<string, string>;
}

export interface LaunchOptions extends HomeOptions {
  /** Without it the start is that of a login: the pill alone, and the focus stays where it is. */
  panel?: boolean;
  /** Through `scripts/start`, which sets up the small recogniser where no speech model is. */
  script?: boolean;
  /** Starts another copy than the one that was built here. */
  command?: readonly string[];
  /** The dictation key is F8 unless this names another. */
  env?: NodeJS.ProcessEnv;
  args?: string[];
}

type Requests = {
  [Name in keyof Bridge as Name extends `on${Capitalize<string>}` ? never : Name]: Bridge[Name] extends (
    ...args: infer Args
  ) => infer Answer
    ? (...args: Args) => Promise<Awaited<Answer>>
    : never;
};

export interface Orvane<On extends Desktop = VirtualDesktop> extends Application {
  readonly desktop: On;
  readonly userData: string;
  /** Waits until a window of this role has loaded. Its clicks and keys bypass the desktop; `desktop.key` does not. */
  window(role: WindowRole): Promise<Page>;
  /** The bridge of the pill's page: `await orvane.bridge.getNote(1)`. */
  readonly bridge: Requests;
  /** Settles when the pill takes the next dictation. */
  untilIdle(): Promise<void>;
  /** As if the user had chosen it before the pill's page was loaded. */
  choose(settings: Partial<StoredSettings>): Promise<void>;
  /** Reads the database. */
  rows<Row = Record<string, unknown>>(sql: string, ...values: unknown[]): Row[];
  /** The folder with a meeting's recordings. */
  recordingsOf(noteId: number): string;
  /** Settles when the running recording holds all that has been played into the microphone. */
  untilRecorded(): Promise<void>;
  /** Ends the running recording with Escape, which is bound only a moment after the recording has begun. */
  cancel(): Promise<void>;
  /** Presses F8, plays the file into the microphone, presses F8. Answers where the log of this dictation begins. */
  say(soundFile: string, key?: string): Promise<number>;
}

const LIMIT_MS = 30_000;

export const userDataOf = (desktop: Desktop): string => join(desktop.home, '.config', 'Orvane');

/** The bridge as one window has it, for what the service answers to that window alone. */
export const bridgeOf = (page: () => Page | Promise<Page>): Requests =>
  new Proxy({} as Requests, {
    get:
      (_target, name: string) =>
      async (...args: unknown[]) =>
        (await page()).evaluate(
          ([member, values]) =>
            Reflect.apply(Reflect.get(Reflect.get(globalThis, 'orvane'), member), null, values),
          [name, args] as const,
        ),
  });

const storedForm = (settings: Partial<StoredSettings>) =>
  Object.entries(settings).map(
    ([key, value]) => [key, typeof value === 'string' ? value : JSON.stringify(value)] as const,
  );

/** Leaves the home as earlier use would have. Only while the application does not run. */
export async function prepareHome(desktop: Desktop, options: HomeOptions = {}): Promise<void> {
  const { firstRun = 'finished', settings = {}, storage } = options;
  const entries = {
    ...(firstRun === 'finished' && { onboardingCompleted: 'true' }),
    ...Object.fromEntries(storedForm(settings)),
    ...storage,
  };
  if (Object.keys(entries).length === 0) return;
  await storeForPages(userDataOf(desktop), entries);
}

async function until<Found>(what: string, application: Application, find: () => Promise<Found | undefined>) {
  for (const end = Date.now() + LIMIT_MS; Date.now() < end; await delay(20)) {
    const found = await find().catch(() => undefined);
    if (found !== undefined) return found;
  }
  throw new Error(`No ${what}. The log:\n${application.log}`);
}

async function connect(portFile: string, application: Application): Promise<Browser> {
  const port = await until(
    'port',
    application,
    async () => (await readFile(portFile, 'utf8')).split('\n')[0],
  );
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true });
}

async function findWindow(browser: Browser, role: WindowRole): Promise<Page | undefined> {
  for (const page of browser.contexts().flatMap((context) => context.pages())) {
    const isIt = windowRoleOf(new URL(page.url())) === role;
    if (isIt && (await page.evaluate(() => 'orvane' in globalThis))) return page;
  }
  return undefined;
}

/** Settles when the application has started. Whoever launches it quits it. */
export async function launchOrvane<On extends Desktop>(
  desktop: On,
  options: LaunchOptions = {},
): Promise<Orvane<On>> {
  await prepareHome(desktop, options);
  const userData = userDataOf(desktop);
  const portFile = join(userData, 'browser', 'DevToolsActivePort');
  await rm(portFile, { force: true });
  const args = ['--inspect-windows', ...(options.panel ? [] : ['--hidden']), ...(options.args ?? [])];
  const own = options.script ? startWithScript : startApplication;
  const start = options.command ? startWithCommand(options.command) : own;
  const application = start(desktop, args, { DICTATION_KEY: 'F8', ...options.env });
  await application.waitFor('Orvane has started');
  // Until the pill's page has said that the first run is over, a hotkey does nothing.
  if (options.firstRun !== 'as-it-is') await application.waitFor('Ready for input');

  // Only when a test asks for a window: a page that is watched is a little slower.
  let connection: Promise<Browser> | undefined;
  const window = async (role: WindowRole) => {
    connection ??= connect(portFile, application);
    const browser = await connection;
    return until(`window "${role}"`, application, () => findWindow(browser, role));
  };

  /** The older files belong to dictations that the history is just taking over. */
  const recorded = () => {
    const folder = join(userData, 'unfinished-recordings');
    const latest = readdirSync(folder).sort().at(-1);
    return latest === undefined ? 0 : statSync(join(folder, latest)).size;
  };
  const untilRecorded = async () => {
    // The next piece may have begun before the sound ended, the one after it has not
    for (let pieces = 0; pieces < 2; pieces++) {
      const before = recorded();
      await until('more sound in the recording', application, async () => recorded() > before || undefined);
    }
  };

  const bridge = bridgeOf(() => window('pill'));
  const rows = <Row>(sql: string, ...values: unknown[]) => {
    const database = new Database(join(userData, 'transcriptions.db'), { fileMustExist: true });
    try {
      return database.prepare<unknown[], Row>(sql).all(...values);
    } finally {
      database.close();
    }
  };
  return Object.assign(application, {
    desktop,
    userData,
    window,
    bridge,
    async untilIdle() {
      // A notice may stand before it
      const pill = (await window('pill')).getByRole('button', { name: 'F8', includeHidden: true });
      await pill.waitFor({ state: 'attached' });
    },
    async choose(settings: Partial<StoredSettings>) {
      const pill = await window('pill');
      await pill.evaluate((entries) => {
        for (const [name, value] of entries) localStorage.setItem(name, value);
      }, storedForm(settings));
      const from = application.log.length;
      await pill.reload();
      await application.waitFor('Ready for input', from);
    },
    rows,
    recordingsOf(noteId: number) {
      const [note] = rows<{ client_note_id: string }>(
        'SELECT client_note_id FROM notes WHERE id = ?',
        noteId,
      );
      if (!note) throw new Error(`No note ${noteId}`);
      return join(userData, 'meeting-audio', note.client_note_id);
    },
    untilRecorded,
    async cancel() {
      await bridge.registerCancelHotkey('Escape'); // answered after the pill's own request
      await desktop.key('Escape');
    },
    async say(soundFile: string, key = 'F8') {
      const from = application.log.length;
      await desktop.key(key);
      await application.waitFor('started with microphone', from);
      await desktop.speak(soundFile);
      await untilRecorded();
      await desktop.key(key);
      await application.waitFor('Recording stopped', from);
      return from;
    },
  });
}

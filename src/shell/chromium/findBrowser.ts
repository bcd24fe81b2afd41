import { execFileSync } from 'node:child_process';
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { attempt } from '../../shared/attempt.ts';

/** What the pages are built for. */
const OLDEST_VERSION = 140;

/** The programs themselves: those of the same names in the path put switches and extensions in front. */
const PLACES = [
  '/usr/lib/chromium/chromium',
  '/usr/lib64/chromium/chromium',
  '/usr/lib64/chromium-browser/chromium-browser',
  '/usr/lib/chromium-browser/chromium-browser',
  '/opt/google/chrome/chrome',
];
const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'];
const LARGEST_SCRIPT = 65_535;

interface Surroundings {
  /** The Node.js that runs here. A package brings its browser along beside it. */
  execPath: string;
  path: string;
  places: readonly string[];
}

const mayRun = (program: string) =>
  attempt(() => accessSync(program, constants.X_OK) ?? statSync(program).isFile(), false);

/** Those run in a world of their own, where they see neither our profile nor our pipe. */
function isSnap(program: string): boolean {
  const file = realpathSync(program);
  const isScript = statSync(file).size <= LARGEST_SCRIPT;
  return /(^|\/)snap(\/|$)/.test(file) || (isScript && readFileSync(file, 'utf8').includes('/snap/'));
}

const isNewEnough = (version: string): boolean => Number(/(\d+)\./.exec(version)?.[1]) >= OLDEST_VERSION;

const noBrowser = () =>
  Object.assign(new Error(`There is no Chromium of version ${OLDEST_VERSION} or newer`), {
    code: 'NO_BROWSER',
    version: OLDEST_VERSION,
  });

/** Fails for a browser that would not understand the pages. */
export function requireNewEnough(version: string): void {
  if (!isNewEnough(version)) throw noBrowser();
}

const versionOf = (program: string) =>
  attempt(() => execFileSync(program, ['--version'], { encoding: 'utf8', stdio: 'pipe', timeout: 5000 }), '');

/** The browser that came with the application, else one of the system's. */
export function findBrowser({
  execPath = process.execPath,
  path = process.env.PATH ?? '',
  places = PLACES,
}: Partial<Surroundings> = {}): string {
  const own = join(dirname(execPath), 'chromium/chromium');
  if (mayRun(own)) return own;
  const inPath = () =>
    NAMES.flatMap((name) => path.split(delimiter).map((folder) => join(folder, name))).filter(
      (program) => mayRun(program) && !isSnap(program),
    );
  const known = places.filter(mayRun);
  const found = known.length > 0 ? known : inPath();
  // To ask costs a tenth of a second at each start, so a single one shows its age when it runs
  const chosen = found.length > 1 ? found.find((program) => isNewEnough(versionOf(program))) : found[0];
  if (!chosen) throw noBrowser();
  return chosen;
}

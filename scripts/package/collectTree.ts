import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  closeSync,
  cpSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { formatEnvironment } from '../../src/service/core/environment/environmentFile.ts';
import { SCRIPT_MODE } from '../../src/service/io/cli/installer/installPlan.ts';
import { PACKAGED_NODE } from './nodeLauncher.ts';
import { bringLibraries } from './ownLibraries.ts';
import { buildDriver, fetchNode } from './ownNode.ts';

const BROWSER = '/usr/lib/chromium';
const MACHINE = `${process.platform}-${process.arch}`;

const DRIVER = 'node_modules/better-sqlite3';

/** From the sources to where the application looks for them. */
const PARTS = [
  ...['package.json', 'dist', 'resources'].map((part) => [part, part] as const),
  ['src/assets', 'resources/assets'],
  ['src/locales', 'resources/locales'],
  // What the bundles leave outside, with what it loads itself
  ...[
    ...['better-sqlite3', 'bindings', 'file-uri-to-path', 'x11', 'onnxruntime-node', 'onnxruntime-common'],
    ...['@napi-rs/keyring', `@napi-rs/keyring-${MACHINE}-gnu`],
    ...['sherpa-onnx-node', `sherpa-onnx-${MACHINE}`, 'sqlite-vec', `sqlite-vec-${MACHINE}`],
  ].map((name) => [`node_modules/${name}`, `node_modules/${name}`] as const),
] as const;

/** For whoever works on these parts, for other machines, or in the page already. */
const LEFT_OUT = [
  /\.(map|ts|md|cmd|npmignore)$/,
  /\/locales\/.*\/prompts\.json$/,
  /\/better-sqlite3\/(deps|src|build\/Release\/(obj.*|.*\.a|test_.*))$/,
  /\/x11\/(?!lib|package\.json|LICENSE)[^/]+$/,
  new RegExp(`/onnxruntime-node/bin/[^/]+/(?!${process.platform}(/${process.arch}(/|$)|$))`),
  // For graphics cards, whose own libraries no package brings
  /\/libonnxruntime_providers_(?!shared)[^/]*$/,
  /\/chromium\/(libVk(Layer|ICD).*|extensions|.*\.TOC)$/,
];

/**
 * The command-line tool that an AppImage installs has only the AppImage to run its script. An installed package runs from
 * links that the next one leaves alone.
 */
const START = `#!/bin/sh
here=$(dirname "$(readlink -f "$0")")
[ ! -e "$here/running/current" ] || here=$(readlink -f "$here/running/current")
[ -z "$${SCRIPT_MODE}" ] || exec "$here/${PACKAGED_NODE}" "$@"
exec "$here/${PACKAGED_NODE}" "$here/dist/service/main.mjs" "$@"
`;

const asPage = (text: string) =>
  `<!doctype html><meta charset="utf-8"><title>Chromium</title><pre>${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</pre>\n`;

/** What the application otherwise finds in its environment. */
const BUILT_IN =
  `ORVANE_UPDATE_URL ORVANE_UPDATE_CHANNEL ORVANE_UPDATE_PUBLIC_KEY ORVANE_DOWNLOAD_URL ORVANE_API_URL
  ORVANE_AUTH_URL GOOGLE_CALENDAR_CLIENT_ID GOOGLE_CALENDAR_CLIENT_SECRET MICROSOFT_CALENDAR_CLIENT_ID`.split(
    /\s+/,
  );

/** Both programs and libraries. */
function isMachineCode(file: string): boolean {
  const start = Buffer.alloc(4);
  const opened = openSync(file, 'r');
  readSync(opened, start);
  closeSync(opened);
  return start.toString('latin1') === '\x7fELF';
}

const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));

/**
 * Lays the built application with its own Node.js, browser and libraries into one folder, which runs wherever it lies.
 * Answers the packages of libraries that it still expects.
 */
export function collectTree(checkout: string, tree: string): string[] {
  const copy = (from: string, to: string) =>
    cpSync(from, join(tree, to), {
      recursive: true,
      preserveTimestamps: true,
      verbatimSymlinks: true,
      filter: (path) => !LEFT_OUT.some((pattern) => pattern.test(path)),
    });
  rmSync(tree, { recursive: true, force: true });
  for (const [from, to] of PARTS) copy(join(checkout, from), to);
  copy(BROWSER, 'chromium');
  const node = fetchNode(`${tree}.node`);
  copy(`${node}/bin/node`, PACKAGED_NODE);
  copy(buildDriver(join(checkout, DRIVER), node), `${DRIVER}/build/Release/better_sqlite3.node`);
  writeFileSync(join(tree, 'orvane'), START, { mode: 0o755 });
  const settings = BUILT_IN.map((name) => [name, process.env[name]] as const);
  writeFileSync(join(tree, 'resources/.env'), formatEnvironment(settings));

  const programs = filesIn(tree).filter(isMachineCode);
  execFileSync('strip', ['--strip-unneeded', ...programs]);
  for (const file of filesIn(tree)) if (/\.(so[.\d]*|node|json|[cm]?js)$/.test(file)) chmodSync(file, 0o644);
  // It also looks in a folder of the machine that built it
  const speech = join(tree, `node_modules/sherpa-onnx-${MACHINE}/sherpa-onnx.node`);
  execFileSync('patchelf', ['--set-rpath', '$ORIGIN', speech]);
  const { shared, own } = bringLibraries(tree, programs);
  const licences = ['chromium', ...own].map((name) =>
    readFileSync(`/usr/share/doc/${name}/copyright`, 'utf8'),
  );
  writeFileSync(join(tree, 'resources/notices/LICENSES.chromium.html'), asPage(licences.join('\n\n')));
  return shared;
}

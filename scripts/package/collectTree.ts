import { execFileSync } from 'node:child_process';
import { chmodSync, cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type Libraries, librariesFor } from './ownLibraries.ts';
import { PACKAGED_NODE } from './packagedNode.ts';

const BROWSER = '/usr/lib/chromium';
/** For whoever develops drivers. */
const NOT_SHIPPED = /\/(libVk(Layer|ICD)\S*|extensions)$/;
/** What the bundles leave outside, with what it loads itself. */
const NATIVE_PACKAGES = [
  ...['better-sqlite3', 'bindings', 'file-uri-to-path', 'onnxruntime-node', 'onnxruntime-common', 'x11'],
  ...['@napi-rs/keyring', `@napi-rs/keyring-linux-${process.arch}-gnu`],
  ...[
    'sherpa-onnx-node',
    `sherpa-onnx-linux-${process.arch}`,
    'sqlite-vec',
    `sqlite-vec-linux-${process.arch}`,
  ],
];
const UNUSED_PARTS = ['better-sqlite3/deps', 'better-sqlite3/src', 'better-sqlite3/build/Release/obj'];

const START = `#!/bin/sh
here=$(dirname "$(readlink -f "$0")")
export ORVANE_RESOURCES="$here/resources"
exec "$here/${PACKAGED_NODE}" "$here/dist/service/main.mjs" "$@"
`;

const copy = (from: string, to: string, leaveOut = /\.map$/) => {
  mkdirSync(dirname(to), { recursive: true });
  cpSync(from, to, {
    recursive: true,
    preserveTimestamps: true,
    verbatimSymlinks: true,
    filter: (path) => !leaveOut.test(path),
  });
};

const isProgram = (file: string) => execFileSync('head', ['-c', '4', file]).toString('latin1') === '\x7fELF';

const asPage = (text: string) =>
  `<!doctype html><meta charset="utf-8"><title>Chromium</title><pre>${text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</pre>\n`;

/** Its own libraries come before those of the system. */
const findIn = (folder: string, program: string) =>
  execFileSync('patchelf', ['--force-rpath', '--set-rpath', `$ORIGIN:$ORIGIN/${folder}`, program]);

/** Lays the built application with its own Node.js, browser and libraries into one folder. Answers what it still needs. */
export function collectTree(checkout: string, tree: string): Pick<Libraries, 'packages'> {
  rmSync(tree, { recursive: true, force: true });
  for (const part of ['dist', 'resources', 'package.json', 'src/assets', 'src/locales'])
    copy(join(checkout, part), join(tree, part.replace(/^src\//, 'resources/')), /\.(map|ts)$/);
  for (const name of NATIVE_PACKAGES)
    copy(join(checkout, 'node_modules', name), join(tree, 'node_modules', name));
  for (const part of UNUSED_PARTS) rmSync(join(tree, 'node_modules', part), { recursive: true, force: true });
  dropOtherMachines(join(tree, 'node_modules/onnxruntime-node/bin'));
  copy(BROWSER, join(tree, 'chromium'), NOT_SHIPPED);
  writeFileSync(
    join(tree, 'resources/notices/LICENSES.chromium.html'),
    asPage(readFileSync('/usr/share/doc/chromium/copyright', 'utf8')),
  );
  copy(process.execPath, join(tree, PACKAGED_NODE));
  writeFileSync(join(tree, 'orvane'), START, { mode: 0o755 });

  const helpers = readdirSync(join(tree, 'resources/bin'), { withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name }) => join(tree, 'resources/bin', name))
    .filter(isProgram);
  const browser = join(tree, 'chromium/chromium');
  const { own, packages } = librariesFor([browser, join(tree, PACKAGED_NODE), ...helpers]);
  for (const library of own)
    copy(
      execFileSync('readlink', ['-f', library], { encoding: 'utf8' }).trim(),
      join(tree, 'lib', basename(library)),
    );
  findIn('../lib', browser);
  for (const helper of helpers) findIn('../../lib', helper);
  for (const library of own) findIn('.', join(tree, 'lib', basename(library)));
  // The kernel lets the browser lock its pages in only through this one, where users may not do so themselves
  chmodSync(join(tree, 'chromium/chrome-sandbox'), 0o4755);
  return { packages };
}

/** It carries the runtime of every system. */
function dropOtherMachines(folder: string): void {
  for (const version of readdirSync(folder)) {
    for (const platform of readdirSync(join(folder, version))) {
      const machines = join(folder, version, platform);
      if (platform !== process.platform) rmSync(machines, { recursive: true });
      else
        for (const machine of readdirSync(machines))
          if (machine !== process.arch) rmSync(join(machines, machine), { recursive: true });
    }
  }
}

// Debian 13 and older releases of Node.js come with an npm that runs every package's install script.
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';

const OLDER = '9.2.0';

it('installs the npm packages with that of Debian 13, and nothing for graphics cards', {
  timeout: 900_000,
}, () => {
  const checkout = mkdtempSync(join(tmpdir(), 'orvane-npm-'));
  onTestFinished(() => rmSync(checkout, { recursive: true }));
  for (const part of ['package.json', 'package-lock.json', '.npmrc', 'scripts/common.sh'])
    cpSync(part, join(checkout, part));
  // The npm at hand installs the older one into a folder of its own, apart from the modules under
  // test.
  const npm = join(checkout, 'npm');
  execFileSync('npm', ['install', '--prefix', npm, '--no-save', `npm@${OLDER}`]);
  // First on the path, so `npm` means the older one in the shell, while `node` is still found
  // further along.
  const env = { ...process.env, PATH: `${npm}/node_modules/.bin:${process.env.PATH}` };
  const install = 'source scripts/common.sh && npm --version && install_modules';
  const printed = execFileSync('bash', ['-c', install], { cwd: checkout, env, encoding: 'utf8' });
  // The version is printed first. If another npm had been found, the checks below would prove
  // nothing about this one.
  expect(printed).toMatch(new RegExp(`^${OLDER}\n`));

  const modules = join(checkout, 'node_modules');
  // Shows that install scripts did run, so the absence checked below doesn't merely come from
  // skipping them all.
  expect(existsSync(join(modules, 'better-sqlite3/build/Release/better_sqlite3.node'))).toBe(true);
  const runtime = readdirSync(join(modules, 'onnxruntime-node/bin'), { recursive: true }).map(String);
  expect(runtime.filter((file) => /providers_(cuda|tensorrt)/.test(file))).toEqual([]);
});

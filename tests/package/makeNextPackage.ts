// Makes out of the built package the one of another build: whatever is loaded later has another name there.
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const HASHED = /^(.+-[\w-]{8})\.\w+$/;
const MADE = 'build/package/debian';
const NEXT = 'build/package/next';

rmSync(NEXT, { recursive: true, force: true });
execFileSync('cp', ['--archive', '--link', MADE, NEXT]);
/** In place it would change the package that was linked, too. */
function rewrite(file: string, change: (text: string) => string): void {
  const text = readFileSync(file, 'utf8');
  rmSync(file);
  writeFileSync(file, change(text));
}
rewrite(join(NEXT, 'DEBIAN/control'), (text) => text.replace(/^Version: .*/m, '$&+next'));

const files = readdirSync(join(NEXT, 'usr/lib/orvane/dist'), { recursive: true, withFileTypes: true }).filter(
  (entry) => entry.isFile(),
);
const names = files.flatMap(({ name }) => HASHED.exec(name)?.[1] ?? []).sort((a, b) => b.length - a.length);
const anyName = new RegExp(`(${names.join('|')})(?=\\.)`, 'g');
for (const { name, parentPath } of files) {
  const file = join(parentPath, name);
  if (/\.(m?js|css|html)$/.test(name)) rewrite(file, (text) => text.replace(anyName, '$1-next'));
  if (HASHED.test(name)) renameSync(file, join(parentPath, name.replace(anyName, '$1-next')));
}
execFileSync('dpkg-deb', ['--root-owner-group', '-Zzstd', '-z1', '--build', NEXT, `${NEXT}.deb`]);

/*
 * Packs a collected application tree into one executable AppImage and writes the signed
 * description that goes beside it. The tree is linked into a work folder, given its entry point,
 * desktop entry and icon, squashed, and appended to the runtime. The description reads the
 * finished file, so it comes second.
 */
import { execFileSync } from 'node:child_process';
import { createPrivateKey } from 'node:crypto';
import { cpSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildApplicationEntry } from '../../src/service/windows/launch/desktopEntry.ts';
import { APPLICATION_ID, PRODUCT_NAME, PRODUCT_SLUG } from '../../src/shared/brand.ts';
import { describeRelease } from './describeRelease.ts';

interface AppImageNeeds {
  version: string;
  tree: string;
  /** The program that mounts what follows it in the file, and starts `AppRun` there. */
  runtime: string;
  folder: string;
}

/** Answers the file. */
export function buildAppImage({ version, tree, runtime, folder }: AppImageNeeds): string {
  const root = join(folder, 'appimage');
  const content = join(folder, 'appimage.squashfs');
  rmSync(root, { recursive: true, force: true });
  // Hard links spare a second copy but share content and modes with the tree, so only new files
  // may be added below. The old folder must be gone first, or cp would put the tree inside it.
  execFileSync('cp', ['--archive', '--link', tree, root]);
  symlinkSync(PRODUCT_SLUG, join(root, 'AppRun'));
  writeFileSync(join(root, `${APPLICATION_ID}.desktop`), buildApplicationEntry([PRODUCT_SLUG], PRODUCT_SLUG));
  cpSync(join(root, 'resources/assets/icon.png'), join(root, `${PRODUCT_SLUG}.png`));
  symlinkSync(`${PRODUCT_SLUG}.png`, join(root, '.DirIcon'));
  // Without -noappend, an image left by an earlier run would be added to rather than replaced.
  execFileSync('mksquashfs', [root, content, '-noappend', '-root-owned', '-comp', 'zstd', '-quiet']);

  const file = join(folder, `${PRODUCT_NAME}-${version}.AppImage`);
  writeFileSync(file, Buffer.concat([readFileSync(runtime), readFileSync(content)]), { mode: 0o755 });
  return file;
}

/** Lets installed AppImages find this one. Answers the file that belongs beside it in the feed. */
export function describeAppImage(version: string, file: string, keyFile: string): string {
  const description = join(file, '../latest-linux.yml');
  // The name has to match the one that buildAppImage gives.
  const release = { version, path: `${PRODUCT_NAME}-${version}.AppImage`, appImage: readFileSync(file) };
  writeFileSync(description, describeRelease(release, createPrivateKey(readFileSync(keyFile))));
  return description;
}

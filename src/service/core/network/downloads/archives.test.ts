/*
 * Packs a real file with the `tar` and `zip` of the system, unpacks it with `extractArchive` and
 * compares the bytes. Further tests cover broken archives and the choice of a tar on Windows. Both
 * programs must be installed where the tests run.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { silentLogger } from '../../../../shared/logger.ts';
import { extractArchive, findFile } from './extractArchive.ts';
import { resolveSystemTarExecutable, runSystemTar } from './systemTar.ts';

/** Longer than one block of each format. */
const content = Buffer.from(Array.from({ length: 1_000_000 }, (_, index) => (index * index) % 251));
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-archive-test-'));
  mkdirSync(join(folder, 'packed/deep'), { recursive: true });
  writeFileSync(join(folder, 'packed/deep/file.bin'), content);
});
afterEach(() => {
  // The unpacking test leaves PATH stubbed, and later tests start programs too.
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

test.each([
  ['model.tar.bz2', 'tar', '-cjf'],
  ['helper.tar.gz', 'tar', '-czf'],
  ['server.zip', 'zip', '-qr'],
])('%s is unpacked with the tools of the system, and without them', async (name, program, flags) => {
  const archive = join(folder, name);
  // Has to run before PATH is stubbed, because the program is looked up there by its name.
  execFileSync(program, [flags, archive, 'packed'], { cwd: folder });
  for (const path of [process.env.PATH, '']) {
    vi.stubEnv('PATH', path);
    // The length of PATH keeps the two rounds apart; in a shared folder the second could pass on
    // the file that the first unpacked.
    const destination = join(folder, `unpacked-${path?.length}`);
    await extractArchive(archive, destination, silentLogger);
    // The file lies two folders down, in `packed/deep`, so the search has to descend.
    const file = await findFile(destination, 'file.bin');
    expect(readFileSync(String(file)).equals(content)).toBe(true);
  }
});

test('a broken archive says so', async () => {
  for (const name of ['broken.zip', 'broken.tar.bz2']) {
    writeFileSync(join(folder, name), 'no archive');
    await expect(extractArchive(join(folder, name), folder, silentLogger)).rejects.toThrow();
  }
});

test('Windows has a tar of its own, which can hang on bzip2', async () => {
  const windows = { platform: 'win32', environment: { SystemRoot: 'D:\\Windows' } } as const;
  expect(resolveSystemTarExecutable(windows)).toBe('D:\\Windows\\System32\\tar.exe');
  // Windows sets this variable for a 32-bit process on a 64-bit system and redirects that process
  // away from the real System32, which it reaches as `Sysnative`. Without a SystemRoot,
  // `C:\Windows` is expected.
  const environment = { PROCESSOR_ARCHITEW6432: 'AMD64' };
  expect(resolveSystemTarExecutable({ ...windows, arch: 'ia32', environment })).toBe(
    'C:\\Windows\\Sysnative\\tar.exe',
  );
  // The test makes no such file: the name alone has to be enough for the refusal, in capitals too.
  await expect(runSystemTar('MODEL.TBZ2', '.', windows)).rejects.toThrow('can hang');
});

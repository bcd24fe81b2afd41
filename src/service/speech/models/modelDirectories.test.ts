/*
 * Covers where models are kept and how they get there. The first group passes platform,
 * environment and folder creation in, so Windows paths can be checked on any system. The second
 * moves real folders by asking for a service's directory, which starts the move. Outcomes are
 * remembered for each pair of folders while the process lives, so each test works in a new
 * temporary folder.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { chooseCacheRoot, getModelsDirForService } from './modelDirectories.ts';

describe('the cache root', () => {
  // Folders listed in `refused` throw on creation, as a directory without write permission would.
  const choose = (platform: NodeJS.Platform, home: string, environment = {}, refused: string[] = []) =>
    chooseCacheRoot({
      platform,
      home,
      environment,
      createFolder: (path) => {
        if (refused.includes(path)) throw new Error('refused');
      },
    }).root;

  // A relative XDG_CACHE_HOME and an empty override count as unset. Spaces and accented letters
  // matter on Windows alone: 'D:\\Zoë' gives way to the ProgramData folder, and when that is
  // 'E:\\My Data' the system drive is next.
  test.each([
    ['linux', '/home/a b', {}, '/home/a b/.cache/orvane'],
    ['linux', '/home/a', { XDG_CACHE_HOME: '/cache' }, '/cache/orvane'],
    ['linux', '/home/a', { XDG_CACHE_HOME: 'cache' }, '/home/a/.cache/orvane'],
    ['linux', '/home/a', { ORVANE_CACHE_ROOT: '/models', XDG_CACHE_HOME: '/cache' }, '/models'],
    ['linux', '/home/a', { ORVANE_CACHE_ROOT: '' }, '/home/a/.cache/orvane'],
    ['darwin', '/Users/a', { XDG_CACHE_HOME: '/cache' }, '/Users/a/.cache/orvane'],
    ['win32', 'C:\\Users\\a', { USERPROFILE: 'D:\\a' }, 'D:\\a\\.cache\\orvane'],
    ['win32', 'C:\\Users\\a', { USERPROFILE: 'D:\\Zoë' }, 'C:\\ProgramData\\Orvane\\cache'],
    [
      'win32',
      'C:\\Users\\a',
      { ORVANE_CACHE_ROOT: 'D:\\é', ProgramData: 'E:\\Data' },
      'E:\\Data\\Orvane\\cache',
    ],
    ['win32', 'C:\\Users\\a b', { ProgramData: 'E:\\My Data' }, 'C:\\Orvane\\cache'],
  ] as const)('on %s for %s with %j', (platform, home, environment, expected) => {
    expect(choose(platform, home, environment)).toBe(expected);
  });

  test('stays in the home folder when no plain folder can be created', () => {
    // These are both plain candidates, so nothing is left but the home folder, in spite of its
    // space.
    const refused = ['C:\\ProgramData\\Orvane\\cache', 'C:\\Orvane\\cache'];
    expect(choose('win32', 'C:\\Users\\a b', {}, refused)).toBe('C:\\Users\\a b\\.cache\\orvane');
  });
});

describe('moving the models to another root', () => {
  let folder: string;
  const home = () => join(folder, 'home/.cache/orvane');
  const root = () => join(folder, 'root');
  // The file holds the folder's name unless told otherwise, so its text later shows which side it
  // came from.
  const model = (parent: string, name: string, text = name) => {
    mkdirSync(join(parent, name), { recursive: true });
    writeFileSync(join(parent, name, 'model.bin'), text);
  };

  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'orvane-models-test-'));
    // On POSIX systems homedir() follows HOME, which keeps the test away from the real cache.
    vi.stubEnv('HOME', join(folder, 'home'));
    vi.stubEnv('ORVANE_CACHE_ROOT', root());
  });
  afterEach(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });

  test('takes the model folders along, but neither others nor one that exists on both sides', () => {
    for (const name of ['whisper-models', 'parakeet-models', 'qdrant-data']) model(home(), name);
    model(root(), 'whisper-models', 'newer');
    expect(getModelsDirForService('parakeet')).toBe(join(root(), 'parakeet-models'));
    expect(existsSync(join(home(), 'parakeet-models'))).toBe(false);
    expect(existsSync(join(home(), 'qdrant-data'))).toBe(true);
    expect(readFileSync(join(home(), 'whisper-models/model.bin'), 'utf8')).toBe('whisper-models');
    expect(readFileSync(join(root(), 'whisper-models/model.bin'), 'utf8')).toBe('newer');
  });

  test('moves all of them to another volume or none, and tries a failed move once a run', () => {
    // /dev/shm is held in memory and so normally a different volume from the temporary folder. A
    // rename across volumes fails, which forces the copy.
    const volume = mkdtempSync('/dev/shm/orvane-models-test-');
    try {
      vi.stubEnv('ORVANE_CACHE_ROOT', join(volume, 'root'));
      // The whisper folder is moved before the parakeet one. It has already been copied when the
      // pipe stops the second copy, so its copy has to be taken back.
      for (const name of ['whisper-models', 'parakeet-models']) model(home(), name);
      // A pipe cannot be copied.
      const pipe = join(home(), 'parakeet-models/pipe');
      execFileSync('mkfifo', [pipe]);
      expect(getModelsDirForService('whisper')).toBe(join(home(), 'whisper-models'));
      // Neither the finished copy nor a half-filled staging folder may remain.
      expect(readdirSync(join(volume, 'root'))).toEqual([]);

      rmSync(pipe);
      // The pipe is gone and a move could succeed now, but the failure is remembered for this pair
      // of folders.
      expect(getModelsDirForService('whisper')).toBe(join(home(), 'whisper-models'));
      // Another root makes a new pair, for which the move is tried afresh.
      vi.stubEnv('ORVANE_CACHE_ROOT', join(volume, 'other'));
      expect(getModelsDirForService('whisper')).toBe(join(volume, 'other/whisper-models'));
      expect(readdirSync(join(volume, 'other'))).toEqual(['parakeet-models', 'whisper-models']);
      // The sources of a copy are deleted only after every folder has arrived.
      expect(readdirSync(home())).toEqual([]);
    } finally {
      rmSync(volume, { recursive: true, force: true });
    }
  });
});

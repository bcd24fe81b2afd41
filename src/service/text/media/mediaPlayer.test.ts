import { expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { type Answers, FakePrograms, failed, hung } from '../testing/fakePrograms.ts';
import { MediaPlayer } from './mediaPlayer.ts';

/** Pauses, then resumes. */
async function dictate(platform: Platform, answers: Answers) {
  const programs = new FakePrograms(answers);
  const media = new MediaPlayer({ platform, programs, logger: silentLogger });
  return { answered: [await media.pauseMedia(), await media.resumeMedia()], runs: programs.runs };
}

const GET = 'get --no-artwork';
const PAUSE = 'send 1';
const PLAY = 'send 0';
const KEY = 'key';

it.each<[string, Record<string, object>, boolean, string[]]>([
  ['plays nothing', { [GET]: { stdout: 'null\n' } }, false, [GET]],
  ['has paused its player', { [GET]: { stdout: '{"playing":false}' } }, false, [GET]],
  ['plays', { [GET]: { stdout: '{"playing":true}' } }, true, [GET, PAUSE, PLAY]],
  [
    'does not obey later',
    { [GET]: { stdout: '{"playing":1}' }, [PLAY]: failed },
    true,
    [GET, PAUSE, PLAY, KEY],
  ],
  ['does not obey', { [GET]: { stdout: '{"playing":true}' }, [PAUSE]: failed }, true, [GET, PAUSE, KEY, KEY]],
  ['answers nonsense', { [GET]: { stdout: 'what?' } }, true, [GET, KEY, KEY]],
  ['does not answer', { [GET]: hung }, true, [GET, KEY, KEY]],
])('on a Mac that %s', async (_, adapter, paused, expected) => {
  const { answered, runs } = await dictate('darwin', {
    '/usr/bin/perl': ([, , ...command]) => adapter[command.join(' ')] ?? {},
    'mediaremote-adapter.pl': {},
    'MediaRemoteAdapter.framework': {},
    'macos-media-remote': {},
  });
  const steps = runs.map((run) => (run.startsWith('macos-media-remote') ? KEY : run.split('framework ')[1]));
  expect([answered, steps]).toEqual([[paused, paused], expected]);
});

it.each<[string, object, boolean, string[]]>([
  ['plays nothing', { stdout: '\r\n' }, false, ['pause']],
  ['plays', { stdout: "Music|O'Neil’s\r\n" }, true, ['pause', "play 'Music','O''Neil’’s'"]],
  ['does not tell what plays', { stdout: 'GSMTC_FAIL\r\n' }, true, ['pause', KEY, KEY]],
  ['hangs', hung, true, ['pause', KEY, KEY]],
])('on Windows that %s', async (_, found, paused, expected) => {
  const { answered, runs } = await dictate('win32', {
    'powershell.exe': ([, , , script = '']) => (script.includes('TryPauseAsync') ? found : { stdout: 'OK' }),
  });
  const steps = runs.map((run) => {
    if (run.includes('keybd_event')) return KEY;
    return run.includes('TryPauseAsync') ? 'pause' : `play ${/@\(('.*?)\);/.exec(run)?.[1]}`;
  });
  expect([answered, steps]).toEqual([[paused, paused], expected]);
});

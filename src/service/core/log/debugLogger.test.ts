/*
 * Covers the choice of a level, the debug file and the console output of `DebugLogger`. Each test
 * has a temporary user folder of its own. Most loggers here have no console, so their output is
 * read back from the file by `linesOf`, which flushes first and strips the timestamps.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { DebugLogger, hasConsole } from './debugLogger.ts';
import { resolveLogLevel } from './logLevel.ts';

let userData: string;
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-log-'));
});
afterEach(() => rmSync(userData, { recursive: true, force: true }));

const logs = () => join(userData, 'logs');
/**
 * The level only goes into the default `env`. A test that passes its own record decides the level
 * there, and an empty record means info.
 */
const logger = (level: string, env: Record<string, string> = { LOG_LEVEL: level }) =>
  new DebugLogger({ argv: [], env, console: null });

async function linesOf(log: DebugLogger): Promise<string[]> {
  await log.flush();
  const [file] = readdirSync(logs());
  // The text ends with a newline, so the last piece of the split is empty and is cut off.
  return readFileSync(join(logs(), String(file)), 'utf8')
    .replace(/\[[-0-9T:.]+Z\] /g, '')
    .split('\n')
    .slice(0, -1);
}

describe('resolveLogLevel', () => {
  // In the fourth case `loud` is the first value and ends the search among the arguments; as it
  // names no level, LOG_LEVEL decides. In the fifth, `verbose` hides LOG_LEVEL although it names
  // no level either, which leaves info.
  it.each([
    [['--log-level', 'debug'], {}, 'debug'],
    [['--log-level=TRACE'], {}, 'trace'],
    [['--log-level'], { LOG_LEVEL: 'warn' }, 'warn'],
    [['--log-level=loud', '--log-level=debug'], { LOG_LEVEL: 'error' }, 'error'],
    [[], { ORVANE_LOG_LEVEL: 'verbose', LOG_LEVEL: 'debug' }, 'info'],
    [[], { ORVANE_LOG_LEVEL: '', LOG_LEVEL: 'warn' }, 'warn'],
  ])('%j with %j: %s', (argv, env, level) => expect(resolveLogLevel(argv, env)).toBe(level));
});

it('opens its file only once it may, and starts it with facts about the system', async () => {
  const log = logger('debug');
  // Neither a console nor a folder is there yet, so this line is kept nowhere.
  log.info('too early for a file');
  expect(readdirSync(userData)).toEqual([]);
  log.writeBelow({ userData, system: { appVersion: '1' } });
  expect((await linesOf(log)).filter((line) => line.startsWith('['))).toEqual([
    '[DEBUG] Debug logging enabled {',
    '[INFO] System Info {',
  ]);
});

it('writes each value in its own form', async () => {
  const log = logger('debug');
  log.writeBelow({ userData, system: {} });
  // Opening the file writes two records of its own; their lines are counted here and left out of
  // the comparison below.
  const before = (await linesOf(log)).length;
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;

  log.warn('nothing', null, 'audio', 'renderer');
  log.info('100%s', 'as it is');
  // `error` joins all its values into the message, so the third one is plain text here and not a
  // scope as in `warn`.
  log.error('Failed', { code: 1 }, 'environment');
  log.info('cycle', cycle);
  // An unknown level becomes info, and a missing source becomes `renderer`.
  log.logEntry({ level: 'verbose', message: 'from a page' });
  log.logEntry('no record');
  // Without a stack the expected record holds no paths of the machine that runs the test.
  log.info('failure', Object.assign(new Error('gone'), { code: 'ENOENT', stack: undefined }));

  expect((await linesOf(log)).slice(before)).toEqual([
    '[WARN][audio][renderer] nothing null',
    '[INFO] 100%s as it is',
    '[ERROR] ERROR: Failed {',
    '  "code": 1',
    '} environment',
    '[INFO] cycle [object Object]',
    '[INFO][renderer] from a page',
    '[INFO] failure {',
    '  "name": "Error",',
    '  "message": "gone",',
    '  "code": "ENOENT"',
    '}',
  ]);
});

it('follows a level that changes while it runs, and keeps an open file', async () => {
  const env: Record<string, string> = {};
  const log = logger('info', env);
  log.writeBelow({ userData, system: {} });
  expect(log.getLogPath()).toBeNull();

  // The logger holds this same record, so a change in place is what its next refresh reads.
  env.ORVANE_LOG_LEVEL = 'debug';
  log.refreshLogLevel();
  // Going back to info does not close the stream: info lines still reach the file, debug lines are
  // dropped.
  env.ORVANE_LOG_LEVEL = 'info';
  log.refreshLogLevel();
  log.debug('dropped');
  log.info('kept');

  expect((await linesOf(log)).at(-1)).toBe('[INFO] kept');
  expect([log.isEnabled(), log.getLogPath()?.startsWith(logs())]).toEqual([false, true]);
});

it('goes on with the console when its folder cannot be made', async () => {
  const complaint = vi.spyOn(console, 'error').mockReturnValue();
  const output = { log: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const log = new DebugLogger({ argv: [], env: { LOG_LEVEL: 'debug' }, console: output });
  log.writeBelow({ userData: '/dev/null', system: {} });
  log.warn('still here', { a: 1 });
  // One complaint although another line follows: the pending flag is cleared before the attempt,
  // so `warn` does not try the folder again.
  expect(complaint).toHaveBeenCalledOnce();
  expect(output.warn).toHaveBeenCalledWith('%s %s', '[WARN] still here', '{ a: 1 }');
  complaint.mockRestore();
});

it('is silent in a packaged Windows build unless asked', () => {
  const cases = [
    hasConsole('win32', true, []),
    hasConsole('win32', true, ['--console-logs']),
    hasConsole('win32', false, []),
    hasConsole('linux', true, []),
  ];
  expect(cases).toEqual([false, true, true, true]);
});

/*
 * Checks the logger against a fake service that records its calls: which lines are sent, how often
 * the level is asked for and what happens when sending fails. The logger keeps its level between
 * tests, so each one resets it after starting its own service.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { fakeService } from './bridge/testing/fakeService.ts';
import { logger } from './logger.ts';

/**
 * Does nothing until a test puts its own service's stop here, for `afterEach` to call.
 */
let stop = () => {};
function serviceAt(level: string) {
  const service = fakeService({ getLogLevel: () => level, log: () => ({ success: true }) });
  stop = service.stop;
  // Otherwise the level that an earlier test fetched would still hold.
  logger.refreshLogLevel();
  return service;
}
afterEach(() => {
  stop();
  vi.restoreAllMocks();
});

test('a burst of lines asks for the level once, and only those at that level reach the service', async () => {
  const { calls } = serviceAt('WARN');
  await Promise.all([
    logger.info('quiet'),
    logger.warn('first', { count: 1 }, 'audio'),
    logger.error(new Error('second')),
  ]);
  // `toEqual` treats undefined properties as absent, so the error line need not list `meta` or
  // `scope`.
  expect(calls).toEqual([
    ['getLogLevel'],
    ['log', { level: 'warn', message: 'first', meta: { count: 1 }, scope: 'audio', source: 'renderer' }],
    ['log', { level: 'error', message: 'Error: second', source: 'renderer' }],
  ]);
});

test('a level that is none means info', async () => {
  const { calls } = serviceAt('verbose');
  // The reasoning line is written at debug, below info, so only the second line is sent.
  await Promise.all([logger.logReasoning('ROUTE_RESOLVED'), logger.info('shown')]);
  expect(calls.map(([member]) => member)).toEqual(['getLogLevel', 'log']);
});

// The details stay a separate argument to the console and are not worked into the text.
test('a line that cannot reach the service is printed in the window', async () => {
  stop = fakeService({
    getLogLevel: () => 'info',
    log: () => {
      throw new Error('refused');
    },
  }).stop;
  logger.refreshLogLevel();
  const print = vi.spyOn(console, 'error').mockReturnValue();
  await logger.error('Lost', { code: 7 }, 'audio');
  expect(print).toHaveBeenCalledWith('[ERROR][audio] Lost', { code: 7 });
});

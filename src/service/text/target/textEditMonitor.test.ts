import { expect, it } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { type Answers, FakePrograms } from '../testing/fakePrograms.ts';
import { TextEditMonitor } from './textEditMonitor.ts';

/** `frontmost` is what the system answers each time it is asked, the last one for good. */
function aMac(frontmost: number[], answers: Answers = {}, platform: Platform = 'darwin') {
  const clock = { now: 1000 };
  const osascript = (args: readonly string[]) => {
    if (args.at(-1)?.includes('activateWithOptions')) return {};
    return { stdout: `${frontmost.length > 1 ? frontmost.shift() : frontmost[0]}\n` };
  };
  const programs = new FakePrograms({ osascript, ...answers });
  const monitor = new TextEditMonitor({ platform, programs, logger: silentLogger, now: () => clock.now });
  return { monitor, programs, clock };
}

it('looks once for all who ask within a press, and again for the next one', async () => {
  const { monitor, programs, clock } = aMac([812, 900]);
  const asked = [monitor.captureTargetPid(), monitor.captureTargetPid()];
  expect(monitor.lastTargetPid).toBeNull();
  expect(await Promise.all(asked)).toEqual([812, 812]);
  clock.now += 249;
  expect([await monitor.captureTargetPid(), programs.runs.length]).toEqual([812, 1]);
  clock.now += 1;
  expect([await monitor.captureTargetPid(), monitor.lastTargetPid]).toEqual([900, 900]);
});

it('looks again after it found nothing', async () => {
  const { monitor } = aMac([Number.NaN, 5]);
  expect([await monitor.captureTargetPid(), await monitor.captureTargetPid()]).toEqual([null, 5]);
});

it.each([
  ['is there already', [7], true, 1],
  ['comes after a moment', [1, 1, 7], true, 4],
  ['never comes', [1], false, 8],
])('answers whether the program %s', async (_, frontmost, expected, runs) => {
  const { monitor, programs } = aMac(frontmost);
  expect([await monitor.activatePid(7), programs.runs.length]).toEqual([expected, runs]);
});

it.each([
  ['BOUNDS:-1440,25,1440,875\n', { x: -1440, y: 25, width: 1440, height: 875 }],
  ['BOUNDS:10,10,-5,20\n', null],
  ['', null],
])('reads the window from %j, once within a press', async (stdout, expected) => {
  const { monitor, programs } = aMac([1], { 'macos-text-monitor': { stdout } });
  const bounds = [await monitor.getTargetWindowBounds(7), await monitor.getTargetWindowBounds(7)];
  expect([bounds, programs.runs]).toEqual([[expected, expected], ['macos-text-monitor --window-bounds 7']]);
});

it('asks nothing on other systems', async () => {
  const { monitor, programs } = aMac([7], {}, 'linux');
  const answers = [monitor.captureTargetPid(), monitor.activatePid(7), monitor.getTargetWindowBounds(7)];
  expect([await Promise.all(answers), programs.runs]).toEqual([[null, false, null], []]);
});

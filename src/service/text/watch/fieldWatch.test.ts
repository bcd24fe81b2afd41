import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { delay } from '../../../shared/async/delay.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { type OutsidePrograms, outsidePrograms } from '../outsidePrograms.ts';
import { TextEditMonitor } from '../target/textEditMonitor.ts';
import { type Answers, FakePrograms, failed } from '../testing/fakePrograms.ts';

function aMonitor(platform: Platform, programs: OutsidePrograms) {
  const logged: string[] = [];
  const debug = (...line: unknown[]) => void logged.push(JSON.stringify(line));
  const monitor = new TextEditMonitor({ platform, programs, logger: { ...silentLogger, debug } });
  const edits: string[] = [];
  monitor.on('text-edited', ({ originalText, newFieldValue }) =>
    edits.push(`${originalText} > ${newFieldValue}`),
  );
  return { monitor, edits, logged };
}

describe('with a helper', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-watch-'));
  afterEach(() => rmSync(join(folder, 'resources'), { recursive: true, force: true }));

  /** A helper that runs this script, with the pasted text as `$text`. */
  function aHelper(script: string) {
    mkdirSync(join(folder, 'resources/bin'), { recursive: true });
    const path = join(folder, 'resources/bin/linux-text-monitor');
    writeFileSync(path, `#!/bin/sh\ntext=$(cat)\n${script}\n`, { mode: 0o755 });
    return aMonitor('linux', outsidePrograms({ source: folder, resources: null }));
  }

  it('hears of each whole line, however it comes, and logs none', async () => {
    const { monitor, edits, logged } = aHelper(`
      printf 'CHANGED:one\\r\\nCHANGED_B64:%s\\nnoise\\nCHA' "$(printf 'two\\nlines' | base64)"
      sleep 0.1
      printf 'NGED:%s\\nCHANGED:cut o' "$text"`);
    monitor.startMonitoring('pasted');
    await expect.poll(() => edits.length).toBe(3);
    await delay(100);
    expect(edits).toEqual(['pasted > one', 'pasted > two\nlines', 'pasted > pasted']);
    expect(logged).toHaveLength(4);
    expect(logged.join()).not.toMatch(/pasted|two/);
  });

  it.each<[string, string, (monitor: TextEditMonitor) => void, string[]]>([
    ['when it is stopped', 'sleep 0.3; echo CHANGED:late', (monitor) => monitor.stopMonitoring(), []],
    ['after its time', 'sleep 0.3; echo CHANGED:late', (monitor) => monitor.startMonitoring('a', 50), []],
    ['in a field without a value', 'echo NO_VALUE; echo CHANGED:more', () => undefined, []],
    [
      'when the next one starts',
      'sleep 0.1; echo "CHANGED:$text"',
      (monitor) => monitor.startMonitoring('new'),
      ['new > new'],
    ],
  ])('ends %s', async (_, script, act, expected) => {
    const { monitor, edits } = aHelper(script);
    monitor.startMonitoring('old');
    act(monitor);
    await delay(450);
    await expect.poll(() => edits).toEqual(expected);
  });
});

describe('on a Mac', () => {
  afterEach(() => void vi.useRealTimers());

  async function watch(answers: Answers, milliseconds: number, targetPid: number | null = 7) {
    vi.useFakeTimers();
    const programs = new FakePrograms(answers);
    const { monitor, edits } = aMonitor('darwin', programs);
    const again = async () => {
      monitor.startMonitoring('pasted', 30_000, { targetPid });
      await vi.advanceTimersByTimeAsync(milliseconds);
      return programs.runs.length;
    };
    return { runs: await again(), edits, again };
  }
  /** What the field holds each time it is asked for. */
  const values = (...texts: string[]) => ({ osascript: () => ({ stdout: `${texts.shift() ?? 'end'}\n` }) });

  it.each<[string, Answers, number, string[]]>([
    ['each change', values('', '', '', 'a', 'a', 'b', ''), 3000, ['pasted > b', 'pasted > ']],
    ['nothing of a field that stays empty', values('', '', '', ''), 9000, []],
    ['nothing where the system does not tell', { osascript: failed }, 9000, []],
  ])('asks a script without the helper, and hears %s', async (_, answers, milliseconds, expected) => {
    expect((await watch(answers, milliseconds)).edits).toEqual(expected);
  });

  it('asks the script when the helper does not start', async () => {
    const programs = { ...values('a', 'b'), 'macos-text-monitor': { error: new Error('no such program') } };
    expect((await watch(programs, 1600)).edits).toEqual(['pasted > b']);
  });

  it('asks nobody without a process', async () => {
    expect((await watch(values('a', 'b'), 5000, null)).runs).toBe(0);
  });

  it.each([
    ['(error: -25212) (error: -25212)', 1],
    ['(error: -25212) (error: -25200)', 2],
    ['(error: -25212) Got focused element on attempt 2', 2],
  ])('asks again after a helper that found nothing with %s: %i runs', async (stderr, runs) => {
    const { again } = await watch({ 'macos-text-monitor': { stdout: 'NO_ELEMENT\n', stderr } }, 600);
    expect(await again()).toBe(runs);
  });
});

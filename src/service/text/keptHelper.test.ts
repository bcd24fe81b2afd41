/*
 * Runs `KeptHelper` against a real shell script that stands in for the helper and misbehaves on
 * request. The script adds a line to a file at each start, so the tests can tell whether one
 * process served several runs or was replaced.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { KeptHelper } from './keptHelper.ts';

let folder: string;
let helper: KeptHelper;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-helper-test-'));
  const path = join(folder, 'helper');
  // `babble` prints without end and never says DONE, so the eleventh line makes `KeptHelper` stop
  // it. Any other line is echoed and closed with code 3, which `answer` expects.
  writeFileSync(
    path,
    `#!/bin/sh
echo started >> ${folder}/starts
while read -r line; do
  case $line in
    hang) sleep 5 ;;
    die) exit 1 ;;
    babble) exec yes ;;
    *) echo "got $line"; echo DONE 3 ;;
  esac
done`,
  );
  chmodSync(path, 0o755);
  helper = new KeptHelper(path);
});
afterEach(() => {
  helper.stop();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Throws when the helper never ran, as the file is then missing.
 */
const starts = () => readFileSync(join(folder, 'starts'), 'utf8').trim().split('\n').length;
const answer = (stdout: string) => ({ code: 3, stdout, stderr: '', ended: 'itself', error: null });

it('answers every command line from one program', async () => {
  // Both are asked before either is answered, so this also checks that answers are matched in the
  // order of asking.
  const runs = [helper.run(['--window', '7'], 9000), helper.run(['b'], 9000)];
  expect(await Promise.all(runs)).toEqual([answer('got --window 7\n'), answer('got b\n')]);
  expect(starts()).toBe(1);
});

// Only `hang` runs into its limit, 300 ms against a sleep of 5 s. The other two lose their
// process, which counts as ended by itself with no code.
it.each([
  ['hang', 300, 'timeout'],
  ['die', 9000, 'itself'],
  ['babble', 9000, 'itself'],
])('starts another after one that did %s', async (line, timeoutMs, ended) => {
  expect(await helper.run([line], timeoutMs)).toMatchObject({ code: null, ended });
  expect([await helper.run(['again'], 9000), starts()]).toEqual([answer('got again\n'), 2]);
});

it('hears an answer that came in time, also after a halt of this process', async () => {
  await helper.run(['a'], 9000);
  const run = helper.run(['b'], 50);
  // Blocks the whole thread for a second, so the 50 ms limit is long past when the event loop goes
  // on, while the answer already lies in the pipe. A single start shows that the helper was not
  // killed for it.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000);
  expect([await run, starts()]).toEqual([answer('got b\n'), 1]);
});

it('says when there is no such program', async () => {
  const outcome = await new KeptHelper(join(folder, 'missing')).run([], 1000);
  expect([outcome.ended, outcome.code]).toEqual(['not-started', null]);
});

/*
 * Puts shell scripts in place of the listener program of GlobeKeyManager and looks at both ends:
 * the events that the manager emits, and the files in which a script notes its arguments and
 * input. Each test has a fresh folder for these files, and aManager sets the manager and the list
 * of events that the test reads. The last tests turn to the program file itself, its architecture
 * and its right to run.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { GlobeKeyManager } from './globeKeyManager.ts';
import { checkArchMismatch, resolveListenerBinary } from './globeListener.ts';

let userData: string;
let manager: GlobeKeyManager;
let heard: unknown[][];
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'orvane-globe-'));
});
afterEach(() => {
  // Goes first, since a script may still run and write to the folder that is removed below.
  manager.stop();
  vi.useRealTimers();
  rmSync(userData, { recursive: true });
});

/** A listener that runs a shell script. */
function aManager(script: string): GlobeKeyManager {
  const program = join(userData, 'listener');
  // Each start appends one line with its arguments, so the number of lines is the number of
  // starts.
  writeFileSync(program, `#!/bin/sh\necho "$@" >> ${userData}/started\n${script}\n`);
  chmodSync(program, 0o755);
  manager = new GlobeKeyManager({ userData, logger: silentLogger, findProgram: () => program });
  heard = [];
  for (const event of ['key-down', 'key-up', 'globe-interrupted', 'modifier-up'] as const) {
    manager.on(event, (...key: string[]) => heard.push([event, ...key]));
  }
  manager.on('failed', ({ message }) => heard.push(['failed', message]));
  return manager;
}
const read = (name: string) => {
  const file = join(userData, name);
  // The text after the last line break is dropped: it is empty, or a line not yet fully written.
  return existsSync(file) ? readFileSync(file, 'utf8').split('\n').slice(0, -1) : [];
};
/**
 * A function, because the folder changes with every test.
 */
const STATE = () => `--globe-preference-state ${userData}/globe-preference-state.json`;

test('tells each key by the name of its hotkey', async () => {
  const lines = [
    'FN_DOWN',
    'FN_INTERRUPTED',
    'FN_UP',
    'RIGHT_MOD_DOWN:RightOption',
    'RIGHT_MOD_UP: ',
    'HELLO',
  ];
  const rest = ['MODIFIER_UP:Option', 'MOUSE_BUTTON_UP: MouseButton4'];
  // The lines end in CRLF, and neither the blank name nor the unknown HELLO may lead to an event.
  // The sleep keeps the listener alive, as its end would set off a restart; exec makes it the very
  // process that the manager started.
  aManager(`printf '${[...lines, ...rest].join('\\r\\n')}\\n'; exec sleep 60`).start();
  await expect
    .poll(() => heard)
    .toEqual([
      ['key-down', 'GLOBE'],
      ['globe-interrupted'],
      ['key-up', 'GLOBE'],
      ['key-down', 'RightOption'],
      ['modifier-up', 'option'],
      ['key-up', 'MouseButton4'],
    ]);
});

test('takes up other keys without a new start', async () => {
  aManager(`exec cat > ${userData}/told`);
  manager.setConfiguration({ mouseButtons: ['MouseButton5', 'MouseButton4'], suppressGlobeAction: true });
  manager.start();
  // The same buttons in another order are no change, so only the next call writes a line to the
  // listener.
  manager.setConfiguration({ mouseButtons: ['MouseButton4', 'MouseButton5'], suppressGlobeAction: true });
  manager.setConfiguration({ mouseButtons: [], suppressGlobeAction: false });
  await expect.poll(() => read('told')).toEqual(['{"mouseButtons":[],"suppressGlobeAction":false}']);
  expect(read('started')).toEqual([`MouseButton4,MouseButton5 ${STATE()} --suppress-system-globe-action`]);
});

test('starts again when the system has ended it, but not for ever', async () => {
  // The script ends in real time, so only the timers that delay a restart are faked, and each
  // round below moves them on by 500 ms.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  aManager('exit 0').start();
  const text = 'Globe key listener keeps exiting unexpectedly (3 restarts failed). Try restarting Orvane.';
  await vi.waitUntil(() => {
    vi.advanceTimersByTime(500);
    return heard.length > 0;
  });
  // The first start and 3 restarts make 4.
  expect([heard, read('started').length]).toEqual([[['failed', text]], 4]);
});

// An exit code other than 0 is told at once, without restarts. The second script goes on running,
// so there its error output alone has to be enough.
test.each([
  ['exit 1', 'Globe key listener exited with code 1 signal null'],
  ['echo "Failed to create event monitor" >&2; exec sleep 60', 'Failed to create event monitor'],
])('says why it is off after "%s"', async (script, text) => {
  aManager(script).start();
  await expect.poll(() => heard).toEqual([['failed', text]]);
});

test('puts back what a crash has left changed, and only then', async () => {
  aManager('exit 0');
  await manager.restoreLeftoverSystemPreference();
  expect(read('started')).toEqual([]);
  // The state file is the sign of a crash: without it the program is not even started.
  writeFileSync(join(userData, 'globe-preference-state.json'), '{}');
  await manager.restoreLeftoverSystemPreference();
  expect(read('started')).toEqual([`${STATE()} --restore-leftover-globe-preference`]);
});

// Four bytes of magic number, then four of processor type. They are read with the lowest byte
// first, so cafebabe shows up as 0xbebafeca.
test.each([
  ['cffaedfe0c000001', 'arm64', null],
  ['cffaedfe07000001', 'arm64', /binary is x86_64 but this Mac requires arm64\./],
  ['cafebabe00000002', 'x64', /not a valid 64-bit Mach-O file \(magic: 0xbebafeca\)/],
] as const)('a program that begins with %s on %s', (start, arch, mismatch) => {
  const answer = checkArchMismatch(Buffer.from(start, 'hex'), arch);
  if (mismatch === null) expect(answer).toBeNull();
  else expect(answer).toMatch(mismatch);
});

test('gives a listener back the right to run, which unpacking can take away', () => {
  // The header has to fit the machine that runs the test, or the architecture check would turn the
  // file down.
  const machine = { arm64: '0c000001', x64: '07000001' }[process.arch as 'x64'];
  const folders = { source: userData, resources: null };
  expect(() => resolveListenerBinary(silentLogger, folders)).toThrow('binary not found');
  mkdirSync(join(userData, 'resources'));
  const program = join(userData, 'resources', 'macos-globe-listener');
  writeFileSync(program, Buffer.from(`cffaedfe${machine}`, 'hex'), { mode: 0o644 });
  expect(resolveListenerBinary(silentLogger, folders)).toBe(program);
  // The mask leaves only the permission bits, without the file type.
  expect(statSync(program).mode & 0o777).toBe(0o755);
});

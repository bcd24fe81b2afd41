/*
 * Runs the managers of system audio against real child processes, with shell scripts standing in
 * for the helper programs. A made machine puts such a script where the managers look and logs the
 * arguments of its runs; a listener then starts a source and gathers the chunks, errors and
 * warnings it hands on. Audio travels over the script's standard output and status lines over its
 * standard error, so a test steers a manager by what the script prints and when it exits. Two
 * further tests turn this round: they run the Linux helper script itself, with fake sound tools
 * first on the PATH.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { scratchFolder } from '../testing/madeAudio.ts';
import { AudioTapManager, findArchMismatch } from './audioTapManager.ts';
import type { SystemAudioSource } from './captureHelper.ts';
import { LinuxAudioManager } from './linuxAudioManager.ts';
import { createSystemAudioSources } from './systemAudioSources.ts';
import { WindowsLoopbackAudioManager } from './windowsLoopbackAudioManager.ts';

const HELPERS = {
  linux: 'linux-system-audio-helper',
  win32: 'windows-system-audio-helper.exe',
  darwin: 'macos-audio-tap',
};
const ABLE = `echo '{"ok":true,"supportsSystemAudio":true,"supportsNativeCapture":true}'`;
/**
 * The JSON stands between single quotes of the shell, so a message with an apostrophe would break
 * the script.
 */
const status = (line: object) => `echo '${JSON.stringify(line)}' >&2`;
const STARTED = status({ type: 'start' });

/** A machine whose helper is a script. Each of its runs leaves a line. */
function machineWith(platform: Platform, { probe = ABLE, start = `${STARTED}; exec cat` } = {}) {
  const root = scratchFolder();
  const program = join(root, 'resources', 'bin', HELPERS[platform]);
  mkdirSync(join(program, '..'), { recursive: true });
  const script = `#!/bin/sh\necho "$*" >>${root}/runs\nif [ "$1" = probe ]; then ${probe}; else ${start}; fi`;
  writeFileSync(program, script, { mode: 0o755 });
  // The log exists before the first run, so that `runs()` can be read even where no helper was
  // started.
  writeFileSync(join(root, 'runs'), '');
  const needs = {
    platform,
    userData: root,
    logger: silentLogger,
    folders: { source: root, resources: null },
  };
  // The log ends in a line break, so the last piece of the split is empty and is cut off:
  // "probe\n" gives one run, an empty log gives none.
  return { needs, program, runs: () => readFileSync(join(root, 'runs'), 'utf8').split('\n').slice(0, -1) };
}

/** Has a helper wait in its script. */
const untilAllowed = 'until [ -e "$0.allowed" ]; do sleep 0.02; done';
/**
 * Inside the script `$0` is the path of the program, so this file beside it is the one the loop
 * waits for.
 */
const allow = (program: string) => writeFileSync(`${program}.allowed`, '');

/**
 * Returns the promise of the start without awaiting it, so a test can expect a rejection or start
 * a second listener meanwhile. The stop is registered before the start, so the helper is also
 * ended where the start or the test fails.
 */
function listenTo(source: SystemAudioSource) {
  const heard = { bytes: [] as string[], errors: [] as string[], warnings: [] as unknown[] };
  onTestFinished(() => source.stop());
  const started = source.start({
    onChunk: (bytes) => heard.bytes.push(Buffer.from(bytes).toString()),
    onError: ({ message }) => heard.errors.push(message),
    onWarning: ({ code }) => heard.warnings.push(code),
  });
  return { heard, started };
}

// A probe that leaves out `supportsNativeCapture` rules Linux out, while on Windows a missing
// `supportsSystemAudio` still counts as support. A failed probe on Windows falls back to
// "loopback", not to "unsupported". In the last row neither the tap nor the Linux manager may
// accept, though the script would answer that it is able.
it.each([
  ['linux', ABLE, 'pipewire-loopback'],
  ['linux', `echo '{"ok":true,"supportsSystemAudio":true}'`, 'unsupported'],
  ['linux', 'echo no', 'unsupported'],
  ['win32', `echo '{"ok":true,"supportsNativeCapture":true}'`, 'wasapi-loopback'],
  ['win32', 'exit 2', 'loopback'],
  ['darwin', ABLE, 'unsupported'],
] as const)('plans on %s, where the probe does `%s`, with "%s"', async (platform, probe, strategy) => {
  expect((await createSystemAudioSources(machineWith(platform, { probe }).needs).plan()).strategy).toBe(
    strategy,
  );
});

describe('a capturing helper', () => {
  it('hands on whole samples and warnings, and tells of an end that nobody asked for', async () => {
    // A sample has two bytes, and the script breaks off after three: "c" has to wait for "d"
    // before it may be handed on. The line "noise" is no JSON and must show up neither as a
    // warning nor as an error.
    const start = `${STARTED}; echo noise >&2; ${status({ type: 'warning', code: 'slow' })}; printf abc; sleep 0.1; printf def; exit 3`;
    const { heard } = listenTo(new LinuxAudioManager(machineWith('linux', { start }).needs));
    await expect
      .poll(() => heard.errors)
      .toEqual(['Linux PipeWire audio helper exited unexpectedly (code 3, signal null).']);
    // How the bytes are split into chunks depends on timing, so only their sum and their even
    // lengths are checked.
    expect([heard.bytes.join(''), heard.bytes.every(({ length }) => length % 2 === 0)]).toEqual([
      'abcdef',
      true,
    ]);
    expect(heard.warnings).toEqual(['slow']);
  });

  it.each([
    [{ start: `${status({ type: 'error', message: 'No monitor' })}; exec sleep 60` }, 'No monitor'],
    [{ start: 'exit 1' }, 'Linux PipeWire audio helper exited before start (code 1, signal null).'],
    [{ probe: 'echo No server >&2; exit 1' }, 'No server'],
  ])('fails its start for %o', async (script, message) => {
    const source = new LinuxAudioManager(machineWith('linux', script).needs);
    await expect(listenTo(source).started).rejects.toThrow(message);
    // The first script would sleep on for a minute after its error, so the manager itself has to
    // let go of the process before the start is rejected.
    expect(source.process).toBeNull();
  });

  it('keeps whole samples whole when another listener takes over', async () => {
    // The first listener gets "ab" while "c" is held back. The pause lets the second one take over
    // in between, and it must get "cdef": a dropped "c" would shift every later sample by one
    // byte.
    const start = `${STARTED}; printf abc; ${untilAllowed}; printf def; exec cat`;
    const { needs, program } = machineWith('linux', { start });
    const source = new LinuxAudioManager(needs);
    const { heard: first } = listenTo(source);
    await expect.poll(() => first.bytes).toEqual(['ab']);
    const { heard: second } = listenTo(source);
    allow(program);
    await expect.poll(() => second.bytes).toEqual(['cdef']);
  });

  it('runs once for two starts, and anew for a start that comes while it stops', async () => {
    const { needs, runs } = machineWith('win32');
    const source = new WindowsLoopbackAudioManager(needs);
    const [first, second] = [listenTo(source), listenTo(source)];
    await Promise.all([first.started, second.started]);
    const old = source.process;
    // The stop is not awaited, so that the next start arrives while the old helper is still
    // ending.
    void source.stop();
    await listenTo(source).started;
    const capture = `start --exclude-pid ${process.pid} --sample-rate 24000`;
    // Two starts share one capture, the third brings a second one, and the probe's answer is
    // reused throughout. Exit code 0 shows that the old helper ended by itself once its input
    // closed, and the empty list that an end which was asked for is no error.
    expect([runs(), old?.exitCode, second.heard.errors]).toEqual([['probe', capture, capture], 0, []]);
  });
});

it("records the loudspeakers where the sound server takes an unknown device's name for the microphone", () => {
  const bin = scratchFolder();
  const program = (name: string, script: string) =>
    writeFileSync(join(bin, name), `#!/bin/sh\n${script}`, { mode: 0o755 });
  program('pactl', '[ "$1" != info ] || printf "Server Name: sound\\nDefault Sink: speakers\\n"');
  // Plays a server that falls back to the microphone: only the exact name of the speakers'
  // monitor, as first argument, yields the sound of others.
  program('parec', 'case "$1" in --device=speakers.monitor) echo others ;; *) echo user ;; esac');
  // The folder comes first, so the fakes hide any real `pactl` and `parec`, while the other tools
  // of the system stay within reach.
  const env = { ...process.env, PATH: `${bin}:${process.env.PATH}` };
  const heard = execFileSync('sh', ['native/linux-system-audio-helper.sh', 'start'], { env, stdio: 'pipe' });
  expect(String(heard)).toBe('others\n');
});

// The expected text is the mute order given for recording 7: "7 1" silences it, "7 0" lets it
// sound.
it.each([
  ['a screen reader alone', ['speech-dispatcher-espeak'], '7 1'],
  ['a screen reader beside a call', ['speech-dispatcher-espeak', 'Call'], '7 0'],
  ['music', ['Music'], '7 0'],
])('is silent where nothing plays but a screen reader: %s', (_case, playing, order) => {
  const bin = scratchFolder();
  const program = (name: string, script: string) =>
    writeFileSync(join(bin, name), `#!/bin/sh\n${script}`, { mode: 0o755 });
  const streams = playing.map((name) => `Sink Input #1\n Corked: no\n application.name = "${name}"\n`);
  // The pattern joins the first two arguments, so `set-source-output-mute 7 1` matches the last
  // case and leaves "7 1" in the order file. The listed recording carries the process id that the
  // fake `parec` wrote down.
  program(
    'pactl',
    `case $1-$2 in
    list-sink-inputs) printf '${streams.join('')}' ;;
    list-source-outputs) printf 'Source Output #7\\n application.process.id = "%s"\\n' "$(cat ${bin}/id)" ;;
    set-source-output-mute-*) echo "$2 $3" >${bin}/order ;;
    esac`,
  );
  // Prints the order it was given in place of audio, so the output of the helper shows whether it
  // was muted.
  program('parec', `echo $$ >${bin}/id; until [ -s ${bin}/order ]; do sleep 0.02; done; cat ${bin}/order`);
  const env = { ...process.env, PATH: `${bin}:${process.env.PATH}` };
  const heard = execFileSync('sh', ['native/linux-system-audio-helper.sh', 'start'], { env, stdio: 'pipe' });
  expect(String(heard)).toBe(`${order}\n`);
});

it('asks Windows again after half a minute only where the refusal may pass', async () => {
  const probesAfter = async (error: string) => {
    const { needs, runs } = machineWith('win32', { probe: `echo '{"error":"${error}"}'` });
    let now = 0;
    const source = new WindowsLoopbackAudioManager({ ...needs, now: () => now });
    // The loop assigns to the `now` that the manager's clock reads. The timeout at 0 is kept until
    // 30,000, so the calls at 10,000 reuse it and those at 31,000 probe again: two probes. The
    // other refusal never expires, which leaves one. Calling twice at once shows that simultaneous
    // callers share a probe.
    for (now of [0, 10_000, 31_000]) await Promise.all([source.getCapability(), source.getCapability()]);
    return runs().length;
  };
  expect([await probesAfter('ACTIVATION_TIMEOUT'), await probesAfter('too old')]).toEqual([2, 1]);
});

describe('the tap of macOS', () => {
  // Returns a maker and not a tap, since a second tap on the same user data can know the outcome
  // only if the first one stored it.
  function tapWith(start: string) {
    const { needs, program } = machineWith('darwin', { start });
    // A script is no program for that processor.
    class ScriptedTap extends AudioTapManager {
      protected override prepareProgram = () => program;
    }
    return () => new ScriptedTap({ ...needs, systemVersion: '14.2' });
  }

  it.each([
    [`${STARTED}; exec sleep 60`, { granted: true, status: 'granted' }],
    [
      status({ type: 'error', code: 'permission_denied', message: 'No' }),
      { granted: false, status: 'denied', error: 'No' },
    ],
    [
      `${status({ type: 'error', message: 'Busy' })}; exec sleep 60`,
      { granted: false, status: 'unknown', error: 'Busy' },
    ],
    ['exit 0', { granted: false, status: 'unknown' }],
  ])('learns from `%s` whether it may record, also for later runs', async (start, access) => {
    const newTap = tapWith(start);
    expect(await newTap().requestAccess()).toEqual(access);
    // This check is synchronous and cannot wait for a helper, so its answer has to come from what
    // the first tap left behind.
    expect(newTap().checkAccess().status).toBe(access.status);
  });

  // The first two rows share their first four bytes and differ in the next four, which therefore
  // decide whether the program fits the processor. The third fails by its beginning alone.
  it.each([
    ['cffaedfe0c000001', null],
    ['cffaedfe07000001', expect.stringContaining('does not match arm64.')],
    ['cafebabe00000002', 'macOS audio tap binary is not a valid 64-bit Mach-O file.'],
  ])('checks a program that begins with %s', (head, complaint) => {
    expect(findArchMismatch(Buffer.from(head, 'hex'), 'arm64')).toEqual(complaint);
  });
});

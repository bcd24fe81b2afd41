/*
 * Runs the resolver for each platform with canned program output, then once against a real sound
 * server on a virtual desktop. The canned cases cover the parsers, the fallback from PipeWire to
 * PulseAudio and how long an answer is kept, with a clock that the test moves itself.
 */
import { afterAll, expect, it, vi } from 'vitest';
import { startVirtualDesktop, type VirtualDesktop } from '../../../../tests/desktop/virtualDesktop.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { createSystemDefaultMicrophoneResolver, type RunFile } from './systemDefaultMicrophone.ts';

/**
 * The indent and the asterisk before a property belong to the sample on purpose: the parser has to
 * skip both.
 */
const PIPEWIRE = `id 51, type PipeWire:Interface:Node
    alsa.card = "1"
  * node.description = "Desk Microphone"
  * node.name = "alsa_input.usb"`;

/**
 * Outputs are found by the program and its first argument alone, so the call that lists sources is
 * keyed 'pactl --format=json'. A missing key rejects as a missing program would; an empty table
 * thus fails wpctl first and pactl after it.
 */
function aResolver(outputs: Record<string, string>, now = () => 0) {
  const run = vi.fn<RunFile>(async (program, ...args) => {
    const output = outputs[`${program} ${args[0]}`];
    if (output === undefined) throw new Error(`${program} is missing`);
    return output;
  });
  return {
    run,
    ask: createSystemDefaultMicrophoneResolver({ platform: 'linux', logger: silentLogger, run, now }),
  };
}

const pulse = (sources: object[]) => ({
  'pactl get-default-source': 'vmic',
  'pactl --format=json': JSON.stringify(sources),
});
const found = { platform: 'linux', source: 'system' };
const unavailable = { name: '', platform: 'linux', source: 'unavailable' };

it.each([
  [
    'PipeWire',
    { 'wpctl inspect': PIPEWIRE },
    { ...found, name: 'Desk Microphone', nativeId: 'alsa_input.usb' },
  ],
  [
    'PipeWire, only a node',
    { 'wpctl inspect': 'node.description = ""\nnode.name = "mic"' },
    { ...found, name: 'mic', nativeId: 'mic' },
  ],
  [
    'PulseAudio',
    pulse([{ name: 'other' }, { name: 'vmic', description: 'Virtual' }]),
    { ...found, name: 'Virtual', nativeId: 'vmic' },
  ],
  ['a default that is gone', pulse([{ name: 'other' }]), unavailable],
  ['no sound at all', {}, unavailable],
])('names the default microphone: %s', async (_name, outputs, answer) => {
  expect(await aResolver(outputs).ask()).toEqual(answer);
});

it('shares a running look-up and keeps what it found until a device changes', async () => {
  const { run, ask } = aResolver({ 'wpctl inspect': PIPEWIRE });
  // The second call asks for a refresh while the first look-up still runs, and joins it instead of
  // starting another. The plain call after them is answered from what was kept, hence a single
  // run.
  await Promise.all([ask(), ask({ refresh: true })]);
  await ask();
  expect(run).toHaveBeenCalledTimes(1);
  await ask({ refresh: true });
  expect(run).toHaveBeenCalledTimes(2);
});

it('looks again half a minute after a failure', async () => {
  let time = 0;
  const { run, ask } = aResolver({}, () => time);
  await ask();
  // One failed look-up on Linux tries more than one program, so its calls are counted here instead
  // of assumed. At 29,999 ms the failure still stands; at 30,000 the limit is no longer above the
  // elapsed time, and a second look-up doubles the count.
  const calls = run.mock.calls.length;
  time = 29_999;
  await ask();
  expect(run).toHaveBeenCalledTimes(calls);
  time = 30_000;
  await ask();
  expect(run).toHaveBeenCalledTimes(calls * 2);
});

it.each([
  ['macOS', 'darwin', 'starting …\n{"name":" Desk ","id":"uid-1"}\n', { name: 'Desk', nativeId: 'uid-1' }],
  ['Windows', 'win32', '{"name":"M\\u00fcller","id":""}', { name: 'Müller' }],
  ['a device without a name', 'win32', '{"name":" ","id":"x"}', null],
  ['a program that printed nothing', 'darwin', '', null],
  ['a program that printed something else', 'darwin', 'oops', null],
] as const)('reads what our own programs print: %s', async (_name, platform, output, device) => {
  const run = vi.fn(async () => output);
  const resolveBinary = () => '/helper';
  const ask = createSystemDefaultMicrophoneResolver({ platform, logger: silentLogger, run, resolveBinary });
  const source = device ? 'system' : 'unavailable';
  // Spreading a null device adds nothing, so the empty name remains. A device spread after it
  // replaces that name, and one with an empty id has no nativeId.
  expect(await ask()).toEqual({ name: '', ...device, platform, source });
});

/**
 * Kept outside the test so that the desktop is stopped even when an expectation fails.
 */
let desktop: VirtualDesktop | undefined;
afterAll(() => desktop?.stop());

it('hears from a real sound server which microphone the user has made the default', async () => {
  desktop = await startVirtualDesktop({ compositor: false, sound: true });
  desktop.enter();
  const ask = createSystemDefaultMicrophoneResolver({ platform: 'linux', logger: silentLogger });
  expect(await ask()).toEqual({ ...found, name: 'VirtualMic', nativeId: 'vmic' });
  await desktop.run('pactl', ['set-default-source', 'vmicpipe.monitor']);
  // Without the refresh the first answer would be returned again, as a found device is kept
  // without a time limit.
  expect(await ask({ refresh: true })).toMatchObject({ nativeId: 'vmicpipe.monitor' });
});

/*
 * Runs the microphone choice against made-up device lists, from the pure functions up to the
 * resolver that asks the system. The early tables feed settings, labels or errors straight into
 * one function and compare the chosen id and the status, so a right device found by the wrong
 * route fails too. The later tests build stubs through `choose` and also check side effects: what
 * is written back to the settings, and whether the system or the browser was asked at all. The
 * stubs are made anew for each test, so call counts do not leak between them.
 */
import { describe, expect, it, vi } from 'vitest';
import { isBuiltInMicrophone } from './microphoneLabel.ts';
import {
  followsSystemDefaultMic,
  getMicrophoneSelectionMode,
  isStaleDeviceError,
  type MicrophoneSettings,
  resolveMicDeviceSelection,
  resolveMicrophoneSelection,
  resolveSystemDefaultMicDevice,
} from './microphoneSelection.ts';
import { createMicrophoneResolver, resolvePreferredMicrophone } from './preferredMicrophone.ts';

/** Entries by id and label. */
const inputs = (labels: Record<string, string>) =>
  Object.entries(labels).map(([deviceId, label]) => ({ kind: 'audioinput' as const, deviceId, label }));

// A known mode wins over the older fields: in the second row "system" stands although
// `preferBuiltInMic` is set. Without a mode, `preferBuiltInMic` goes before a saved id, so the
// third row gives "built-in" and not "specific". A saved id of "default" names no device of its
// own and counts as following the system.
it.each<[MicrophoneSettings, mode: string, followsSystem: boolean]>([
  [{ microphoneSelectionMode: 'specific' }, 'specific', false],
  [{ microphoneSelectionMode: 'system', preferBuiltInMic: true }, 'system', true],
  [{ preferBuiltInMic: true, selectedMicDeviceId: 'usb' }, 'built-in', false],
  [{ selectedMicDeviceId: 'usb' }, 'specific', false],
  [{ selectedMicDeviceId: 'default' }, 'system', true],
  [{}, 'system', true],
])('reads the choice of new and of old settings: %o', (settings, mode, followsSystem) => {
  expect(getMicrophoneSelectionMode(settings)).toBe(mode);
  expect(followsSystemDefaultMic(settings)).toBe(followsSystem);
});

describe("the system's default", () => {
  // Both entries are the same hardware. The lookup must drop the alias before it counts matches,
  // or the one microphone could tie with itself and no exact match would come out.
  const macBook = {
    default: 'Default - MacBook Pro Microphone (Built-in)',
    mac: 'MacBook Pro Microphone (Built-in)',
  };
  // The rows follow the order of the fallbacks: equal name, contained name, the browser's
  // "default" entry, nothing. "Mic" is contained in "Mic Pro", but its 3 characters are below the
  // minimum of 8, so the default entry is taken. Two equal names are no match either, since
  // guessing could record from the wrong desk. A blank system name counts as no answer, which is
  // why that status lacks "unmatched".
  it.each<[string, Record<string, string>, name: string, device: string | undefined, status: string]>([
    ['the same name', macBook, 'MacBook Pro Microphone', 'mac', 'native-exact'],
    ['other spelling', { a: 'Ｕｓｂ  Mic–1' }, 'USB mic 1', 'a', 'native-exact'],
    [
      'a name in a name',
      { a: 'Microphone (USB Audio Device)' },
      'USB Audio Device',
      'a',
      'native-compatible',
    ],
    [
      'too short a name',
      { default: 'Default', a: 'Mic Pro' },
      'Mic',
      'default',
      'chromium-default-unmatched',
    ],
    [
      'two with that name',
      { a: 'Desk Microphone', b: 'Desk Microphone' },
      'Desk Microphone',
      undefined,
      'native-unmatched',
    ],
    ['only an alias with it', { communications: 'Headset' }, 'Headset', undefined, 'native-unmatched'],
    ['hidden names', { default: '', a: '' }, 'Headset', 'default', 'chromium-default-unmatched'],
    ['no answer of the system', macBook, ' ', 'default', 'chromium-default'],
    ['nothing at all', {}, '', undefined, 'unavailable'],
  ])('is found by %s', (_name, labels, name, device, status) => {
    const choice = resolveSystemDefaultMicDevice(inputs(labels), { name });
    // The id is read through `?.` because `device` is null where nothing fits; the tables write
    // that as undefined.
    expect([choice.device?.deviceId, choice.status]).toEqual([device, status]);
  });
});

// A saved id that is still present decides alone, whatever the label. Otherwise the label must fit
// exactly one entry: "Desk" is borne by `default` and `desk`, and leaving out `default` is what
// makes the result "remapped" instead of "ambiguous". This comparison is strict about case, so
// "desk" finds nothing.
it.each([
  ['nothing was picked', '', 'Desk', undefined, 'default'],
  ['it is there', 'desk', '', 'desk', 'exact'],
  ['it has another id', 'old', 'Desk', 'desk', 'remapped'],
  ['two have its name', 'old', 'Twin', undefined, 'ambiguous'],
  ['it is gone', 'old', 'desk', undefined, 'missing'],
  ['it is gone and its name unknown', 'old', '', undefined, 'missing'],
])('finds the picked device again: %s', (_name, id, label, device, status) => {
  const devices = inputs({ default: 'Desk', desk: 'Desk', one: 'Twin', two: 'Twin' });
  const choice = resolveMicDeviceSelection(devices, id, label);
  expect([choice.device?.deviceId, choice.status]).toEqual([device, status]);
});

it('takes the first built-in microphone, never an alias', () => {
  const settings = { microphoneSelectionMode: 'built-in' };
  const devices = inputs({
    default: 'Internal Microphone',
    usb: 'USB Microphone',
    own: 'Internal Microphone',
  });
  expect(resolveMicrophoneSelection(devices, settings)).toMatchObject({ device: { deviceId: 'own' } });
  // The cut leaves `default` and `usb`. The alias has a built-in label but is passed over, so the
  // answer is "unavailable" and not the alias.
  expect(resolveMicrophoneSelection(devices.slice(0, 2), settings)).toMatchObject({ status: 'unavailable' });
});

// The word "Microphone" proves nothing by itself: three of the labels that are turned down contain
// it, while "Built-in Audio Analog Stereo" is accepted without it.
it.each([
  ['Microphone Array (Audio Device)', true],
  ['Built-in Audio Analog Stereo', true],
  ['Galaxy Cell Microphone', false],
  ['Headphones Microphone', false],
  ['iPhone Microphone', false],
  ['Line In', false],
])('tells whether %s is built in', (label, builtIn) => {
  expect(isBuiltInMicrophone(label)).toBe(builtIn);
});

// An empty constraint counts as the device id, while a named other one, such as `channelCount`,
// does not. The last row shows that the error's name is checked first: its empty constraint does
// not help it.
it.each([
  ['OverconstrainedError', 'deviceId', true],
  ['OverconstrainedError', '', true],
  ['OverconstrainedError', 'channelCount', false],
  ['NotFoundError', '', false],
])('knows a stale device by its error: %s on "%s"', (name, constraint, stale) => {
  expect(isStaleDeviceError(Object.assign(new Error(), { name, constraint }))).toBe(stale);
});

describe('the preferred microphone', () => {
  const usual = { forceSystemDefault: false, refreshSystemDefault: false };
  // The setter is a spy that leaves `settings` as they are, so a second lookup in the same test
  // starts from the same choice. The system names "Desk Microphone", which fits `desk` exactly.
  function choose(settings: MicrophoneSettings) {
    const setSelectedMicDevice = vi.fn();
    const getSystemDefault = vi.fn(async () => ({
      name: 'Desk Microphone',
      platform: 'darwin' as const,
      source: 'system' as const,
    }));
    const devices = inputs({ default: 'Default', desk: 'Desk Microphone', usb: 'USB' });
    const mediaDevices = { enumerateDevices: vi.fn(async () => devices as unknown as MediaDeviceInfo[]) };
    const needs = {
      getSettings: () => ({ ...settings, setSelectedMicDevice }),
      mediaDevices,
      getSystemDefault,
    };
    return { needs, setSelectedMicDevice, getSystemDefault, mediaDevices };
  }

  // `kept` is the full list of expected writes, so an empty one demands that nothing is saved.
  // "old" is found again by its label and saved under `usb`; a known id without a label is saved
  // once to gain one, as the label is what finds it after the next change of ids.
  it.each([
    ['has another id', { selectedMicDeviceId: 'old', selectedMicDeviceLabel: 'USB' }, [['usb', 'USB']]],
    ['has no label yet', { selectedMicDeviceId: 'usb' }, [['usb', 'USB']]],
    ['is known', { selectedMicDeviceId: 'usb', selectedMicDeviceLabel: 'USB' }, []],
  ])('is remembered when the picked device %s', async (_name, settings, kept) => {
    const { needs, setSelectedMicDevice, getSystemDefault } = choose(settings);
    expect(await resolvePreferredMicrophone(needs, usual)).toMatchObject({ device: { deviceId: 'usb' } });
    expect(setSelectedMicDevice.mock.calls).toEqual(kept);
    // Asking the system would be wasted here, since a picked device does not depend on its
    // default.
    expect(getSystemDefault).not.toHaveBeenCalled();
  });

  it("is the system's when the picked one fails, and when the system does not answer the browser's", async () => {
    const { needs, setSelectedMicDevice, getSystemDefault } = choose({ selectedMicDeviceId: 'usb' });
    const forced = { forceSystemDefault: true, refreshSystemDefault: true };
    expect(await resolvePreferredMicrophone(needs, forced)).toMatchObject({ device: { deviceId: 'desk' } });
    expect(getSystemDefault).toHaveBeenCalledWith({ refresh: true });
    // Rejects the next call alone. The lookup turns the failure into "no name" and takes the
    // browser's default entry instead of throwing.
    getSystemDefault.mockRejectedValueOnce(new Error('no answer'));
    expect(await resolvePreferredMicrophone(needs, forced)).toMatchObject({ status: 'chromium-default' });
    // The picked `usb` has no saved label and would be written in a usual lookup. A forced one is
    // a detour and must leave the user's choice untouched.
    expect(setSelectedMicDevice).not.toHaveBeenCalled();
  });

  it('is left to the sound server on Linux, unless the user has picked one', async () => {
    const system = choose({ microphoneSelectionMode: 'system' });
    const picked = choose({ microphoneSelectionMode: 'specific', selectedMicDeviceId: 'usb' });
    const resolve = ({ needs }: typeof system, platform: 'linux' | 'darwin') =>
      createMicrophoneResolver({ ...needs, platform })(usual);
    expect((await resolve(system, 'linux')).device).toBeNull();
    // Has to stand before the lookup for "darwin", which uses the same stub and does list the
    // devices.
    expect(system.mediaDevices.enumerateDevices).not.toHaveBeenCalled();
    expect((await resolve(system, 'darwin')).device?.deviceId).toBe('desk');
    expect((await resolve(picked, 'linux')).device?.deviceId).toBe('usb');
  });
});

import { expect, it, vi } from 'vitest';
import {
  getSystemAudioAccess,
  requestSystemAudioAccess,
  type SystemAudioRecorders,
} from './systemAudioAccess.ts';

const openSettings = vi.fn(async () => undefined);
const can = (capability: object) => ({ getCapability: async () => capability });
const cannot = (message: string) => ({ getCapability: () => Promise.reject(new Error(message)) });
const whole = { available: true, supportsSystemAudio: true, supportsNativeCapture: true, portalVersion: 5 };

it.each<[string, 'linux' | 'win32' | 'darwin', SystemAudioRecorders, object]>([
  [
    'Linux with its helper',
    'linux',
    { linux: can(whole) },
    { granted: true, status: 'granted', strategy: 'pipewire-loopback', portalVersion: 5 },
  ],
  [
    'Linux with a sound server that cannot',
    'linux',
    { linux: can({ ...whole, supportsSystemAudio: false }) },
    { granted: false, status: 'unknown', mode: 'unsupported', supportsNativeCapture: true },
  ],
  ['Linux without a helper', 'linux', {}, { granted: false, status: 'unknown', error: undefined }],
  ['Linux with a broken one', 'linux', { linux: cannot('no PipeWire') }, { error: 'no PipeWire' }],
  [
    'Windows without its helper',
    'win32',
    { windows: cannot('missing') },
    { granted: true, strategy: 'loopback', supportsNativeCapture: false },
  ],
  ['Windows with it', 'win32', { windows: can(whole) }, { granted: true, strategy: 'wasapi-loopback' }],
  ['an old macOS', 'darwin', {}, { granted: false, status: 'unsupported', mode: 'unsupported' }],
])('tells how the sound of a call can be recorded: %s', async (_system, platform, recorders, access) => {
  const needs = { platform, openSettings, ...recorders };
  const answer = await getSystemAudioAccess(needs);
  expect({ error: undefined, ...answer }).toMatchObject(access);
  expect(await requestSystemAudioAccess(needs)).toEqual(answer);
  expect(openSettings).not.toHaveBeenCalled();
});

it('leads to the settings of macOS after a refusal', async () => {
  const denied = { granted: false, status: 'denied' } as const;
  const mac = { isSupported: () => true, checkAccess: () => denied, requestAccess: async () => denied };
  expect(await requestSystemAudioAccess({ platform: 'darwin', openSettings, mac })).toMatchObject({
    ...denied,
    strategy: 'native',
  });
  expect(openSettings).toHaveBeenCalledOnce();
});

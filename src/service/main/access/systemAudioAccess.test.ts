import { expect, it, vi } from 'vitest';
import {
  getSystemAudioAccess,
  requestSystemAudioAccess,
  type SystemAudioRecorders,
} from './systemAudioAccess.ts';

const openSettings = vi.fn(async () => undefined);
const helper = {};
const nobody = { mode: 'unsupported', strategy: 'unsupported', source: null } as const;
const oldMac = { isSupported: () => false, checkAccess: vi.fn(), requestAccess: vi.fn() };
const able = { isInstalled: true, supportsNativeCapture: true, portalVersion: 5 };

it.each<
  [
    string,
    'linux' | 'win32' | 'darwin',
    Awaited<ReturnType<SystemAudioRecorders['plan']>>,
    Partial<Awaited<ReturnType<SystemAudioRecorders['linux']['getCapability']>>>,
    object,
  ]
>([
  [
    'Linux with its helper',
    'linux',
    { mode: 'loopback', strategy: 'pipewire-loopback', source: helper },
    {},
    { granted: true, status: 'granted', strategy: 'pipewire-loopback', portalVersion: 5 },
  ],
  [
    'Linux with a sound server that cannot',
    'linux',
    nobody,
    {},
    { granted: false, status: 'unknown', mode: 'unsupported', supportsNativeCapture: true },
  ],
  [
    'Linux without a helper',
    'linux',
    nobody,
    { isInstalled: false, error: 'not found' },
    { granted: false, status: 'unknown', error: undefined },
  ],
  ['Linux with a broken one', 'linux', nobody, { error: 'no PipeWire' }, { error: 'no PipeWire' }],
  [
    'Windows without its helper',
    'win32',
    { mode: 'loopback', strategy: 'loopback', source: null },
    {},
    { granted: true, strategy: 'loopback', supportsNativeCapture: false },
  ],
  [
    'Windows with it',
    'win32',
    { mode: 'loopback', strategy: 'wasapi-loopback', source: helper },
    {},
    { granted: true, strategy: 'wasapi-loopback', supportsNativeCapture: true },
  ],
  ['an old macOS', 'darwin', nobody, {}, { granted: false, status: 'unsupported', mode: 'unsupported' }],
])('tells how the sound of a call can be recorded: %s', async (_system, platform, plan, linux, access) => {
  const needs = {
    platform,
    openSettings,
    plan: async () => plan,
    linux: { getCapability: async () => ({ ...able, ...linux }) },
    mac: oldMac,
  };
  const answer = await getSystemAudioAccess(needs);
  expect({ error: undefined, ...answer }).toMatchObject(access);
  expect(await requestSystemAudioAccess(needs)).toEqual(answer);
  expect(openSettings).not.toHaveBeenCalled();
});

it('leads to the settings of macOS after a refusal', async () => {
  const denied = { granted: false, status: 'denied' } as const;
  const mac = { isSupported: () => true, checkAccess: () => denied, requestAccess: async () => denied };
  const plan = async () => ({ mode: 'native', strategy: 'native', source: helper }) as const;
  const linux = { getCapability: async () => able };
  const needs = { platform: 'darwin', openSettings, mac, plan, linux } as const;
  expect(await requestSystemAudioAccess(needs)).toMatchObject({ ...denied, strategy: 'native' });
  expect(openSettings).toHaveBeenCalledOnce();
});

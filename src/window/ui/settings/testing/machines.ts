import { onTestFinished, vi } from 'vitest';
import type { Platform } from '../../../../shared/platform.ts';

const BROWSER_PLATFORMS: Record<Platform, string> = {
  darwin: 'MacIntel',
  win32: 'Win32',
  linux: 'Linux x86_64',
};

/** For the rest of the test, the window runs on this system and has these microphones, each named as its id. */
export function runOn(platform: Platform, microphones: readonly string[] = []): void {
  const system = vi.spyOn(navigator, 'platform', 'get').mockReturnValue(BROWSER_PLATFORMS[platform]);
  const mediaDevices = Object.assign(new EventTarget(), {
    enumerateDevices: async () =>
      microphones.map((label) => ({ kind: 'audioinput', deviceId: label, label })),
    getUserMedia: async () => ({ getTracks: () => [] }),
  });
  Object.defineProperty(navigator, 'mediaDevices', { configurable: true, value: mediaDevices });
  onTestFinished(() => {
    system.mockRestore();
    Reflect.deleteProperty(navigator, 'mediaDevices');
  });
}

import { onTestFinished, vi } from 'vitest';
import { bridge } from '../../bridge/index.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { SettingsKeeper } from '../settingsKeeper.ts';

/** A window's settings over what is stored, with a service that gives these answers. */
export function openSettings(
  entries: Readonly<Record<string, string>> = {},
  answers: Parameters<typeof fakeService>[0] = {},
) {
  localStorage.clear();
  for (const [key, stored] of Object.entries(entries)) localStorage.setItem(key, stored);
  const service = fakeService(answers);
  onTestFinished(service.stop);
  const log = { info: vi.fn(), warn: vi.fn() };
  const settings = new SettingsKeeper({ storage: localStorage, service: bridge, log });
  return { settings, service, log };
}

import { expect, it, vi } from 'vitest';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { registerApplicationChannels } from './applicationChannels.ts';

it.each([
  ['https://example.org/a', { success: true }, true],
  ['mailto:a@example.org', { success: true }, true],
  ['file:///etc/passwd', { success: false, error: 'Blocked URL scheme: file:' }, false],
  ['nonsense', { success: false, error: 'Invalid URL', code: 'ERR_INVALID_URL' }, false],
])('opens links and nothing else: %s', async (address, answer, opened) => {
  const { hub, call } = fakeHub();
  const openExternalUrl = vi.fn(async () => undefined);
  const unused = { relaunch: () => undefined, quit: () => undefined, eraseLocalData: vi.fn() };
  registerApplicationChannels(hub, { version: '1', openExternalUrl, ...unused });
  expect(await call('openExternal', address)).toEqual(answer);
  expect(openExternalUrl.mock.calls.length > 0).toBe(opened);
});

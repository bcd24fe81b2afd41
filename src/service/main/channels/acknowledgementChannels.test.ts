import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { registerAcknowledgementChannels } from './acknowledgementChannels.ts';

it("keeps looking for the notices until they can be read, and for the browser's page every time", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-notices-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [notices, page] = [join(folder, 'notices.json'), join(folder, 'page.html')];
  const { hub, call } = fakeHub();
  const openPath = vi.fn(async () => true);
  registerAcknowledgementChannels(hub, {
    openPath,
    places: () => ({ notices: [notices], chromiumLicenses: ['/nowhere', page] }),
  });

  expect([await call('getAcknowledgements'), await call('openChromiumLicenses')]).toEqual([
    { available: false },
    { success: false },
  ]);
  writeFileSync(notices, '{"license":');
  await expect(call('getAcknowledgements')).rejects.toThrow();
  writeFileSync(notices, '{"license":"Ours"}');
  expect(await call('getAcknowledgements')).toEqual({
    available: true,
    license: 'Ours',
    chromiumLicenseAvailable: false,
  });
  writeFileSync(page, '');
  expect(await call('getAcknowledgements')).toMatchObject({ chromiumLicenseAvailable: true });
  expect([await call('openChromiumLicenses'), openPath.mock.calls]).toEqual([{ success: true }, [[page]]]);
});

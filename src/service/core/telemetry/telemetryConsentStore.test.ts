/*
 * Checks how the consent store reads its file, when it writes and tells listeners, and what
 * becomes of the install id. Each test has its own directory, and a helper opens a store on it
 * with prepared content and fixed ids. One listener is attached from the start to record the
 * changes.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, test, vi } from 'vitest';
import { silentLogger } from '../../../shared/logger.ts';
import { TelemetryConsentStore } from './telemetryConsentStore.ts';

const id = '0f8fad5b-d9cb-469f-a165-70867728950e';
const otherId = '7c9e6679-7425-40de-944b-e07fc1f90ae7';

let directory: string;
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'orvane-consent-'));
});
afterEach(() => rmSync(directory, { recursive: true }));

/**
 * Without an argument no file is written, which is the state before the user has chosen anything.
 */
function openStore(stored?: string) {
  if (stored !== undefined) writeFileSync(join(directory, 'telemetry.json'), stored);
  const ids = [id, otherId];
  const store = new TelemetryConsentStore({
    directory,
    logger: silentLogger,
    newId: () => ids.shift() ?? '',
  });
  const heard = vi.fn();
  store.onChange(heard);
  return { store, heard };
}

// No file leaves crash reports on, but a broken one turns everything off. In a readable object a
// missing crashReports still means on, while the text "true" does not. Ids in capitals or of
// another UUID version are dropped.
test.each([
  [undefined, true, false, null],
  ['', false, false, null],
  ['null', false, false, null],
  ['[]', false, false, null],
  ['{"version":1,"usageStatistics":true}', true, true, null],
  [`{"crashReports":"true","usageStatistics":1,"installId":"${id}"}`, false, false, id],
  [`{"installId":"${id.toUpperCase()}"}`, true, false, null],
  [`{"installId":"${id.replace('-4', '-1')}"}`, true, false, null],
])('a file with %j means crash reports %s, usage statistics %s, id %s', (stored, ...choice) => {
  const [crashReports, usageStatistics, installId] = choice;
  expect(openStore(stored).store.get()).toEqual({ crashReports, usageStatistics, installId });
});

it('writes a change before it tells of it, and only a real one', () => {
  const { store, heard } = openStore();
  const before = store.get();
  const now = { crashReports: true, usageStatistics: true, installId: id };
  heard.mockImplementation(() => {
    // The store catches what a listener throws, so a failure here would go unnoticed. The check
    // further down that the listener returned brings it to light.
    expect(JSON.parse(readFileSync(store.filePath, 'utf8'))).toEqual({ version: 1, ...now });
  });
  // The value that is no boolean is ignored, and crash reports stay on.
  expect(store.set({ crashReports: 'no' as never, usageStatistics: true })).toEqual(now);
  store.set({ usageStatistics: true });
  expect(heard.mock.calls).toEqual([[now, before]]);
  expect(heard).toHaveReturned();
  // The mask removes the bits for the file type and leaves the permissions.
  expect(statSync(store.filePath).mode & 0o777).toBe(0o600);
});

it('keeps the id of one who turns statistics off, until he resets it', () => {
  const { store, heard } = openStore(`{"usageStatistics":true,"installId":"${id}"}`);
  expect(store.set({ usageStatistics: false }).installId).toBe(id);
  expect(store.set({ usageStatistics: true }).installId).toBe(id);
  store.resetInstallId();
  // A second store reads the file afresh, which shows that the new id was written.
  expect(new TelemetryConsentStore({ directory, logger: silentLogger }).get().installId).toBe(
    store.get().installId,
  );
  expect(store.get().installId).not.toBe(null);
  store.set({ usageStatistics: false });
  // With statistics off a reset clears the id and does not make another.
  expect(store.resetInstallId().installId).toBe(null);
  store.resetInstallId();
  // Three changes of the switch and three resets. The last reset changes nothing, since the id is
  // already null, but is told all the same.
  expect(heard).toHaveBeenCalledTimes(6);
});

it('lets a choice hold that cannot be written, and tells every listener', () => {
  // A directory in the file's place can neither be read as a file nor replaced by one.
  mkdirSync(join(directory, 'telemetry.json'));
  const { store, heard } = openStore();
  const second = vi.fn();
  // Added and removed at once, then added again, so a single call proves that it is registered
  // once.
  store.onChange(second)();
  store.onChange(second);
  heard.mockImplementation(() => {
    throw new Error('broken');
  });
  // The first listener throws, and the second must be told nevertheless.
  expect(store.set({ crashReports: true }).crashReports).toBe(true);
  expect(second).toHaveBeenCalledOnce();
});

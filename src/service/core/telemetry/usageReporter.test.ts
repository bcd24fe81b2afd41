/*
 * Runs the reporter with a real consent store against a relay that is started once for the file.
 * The relay records what arrives and can be told to fail or to hang. startReporter gives each test
 * its own reporter and store, while beforeEach resets the shared relay and makes a new directory,
 * so consent and events don't leak from one test into the next.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { startTelemetryRelay, type TelemetryRelay } from '../../../../tests/servers/telemetryRelay.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { resolveTelemetryConfig } from './telemetryConfig.ts';
import { TelemetryConsentStore } from './telemetryConsentStore.ts';
import { UsageReporter } from './usageReporter.ts';

let relay: TelemetryRelay;
let directory: string;
beforeAll(async () => {
  relay = await startTelemetryRelay();
});
afterAll(() => relay.stop());
beforeEach(() => {
  relay.answers = 'well';
  relay.bodies.length = 0;
  relay.usageEvents.length = 0;
  directory = mkdtempSync(join(tmpdir(), 'orvane-usage-'));
});
afterEach(() => rmSync(directory, { recursive: true }));

/**
 * The interval of a minute keeps the timer out of tests that flush by themselves.
 */
function startReporter({ on = true, flushIntervalMs = 60_000 } = {}) {
  const logger = { ...silentLogger, debug: vi.fn(), warn: vi.fn() };
  const consent = new TelemetryConsentStore({ directory, logger });
  // Goes through the store, which also provides the id that a batch needs.
  if (on) consent.set({ usageStatistics: true });
  const config = resolveTelemetryConfig({ env: relay.env });
  const reporter = new UsageReporter({ config, consent, logger, flushIntervalMs });
  const track = (times = 1) => {
    for (let time = 0; time < times; time++) reporter.track('model_downloaded', { model_id: 'base' });
  };
  return { reporter, consent, logger, track };
}

it('sends nothing but the listed values under a random id', async () => {
  const { reporter, consent, track } = startReporter();
  track();
  expect(await reporter.flush()).toBe(1);
  expect(relay.usageEvents).toEqual([
    {
      distinct_id: consent.get().installId,
      event: 'model_downloaded',
      properties: {
        model_id: 'base',
        $process_person_profile: false,
        $geoip_disable: true,
      },
      timestamp: expect.any(String),
      uuid: expect.any(String),
    },
  ]);
});

it('starts a batch with the twentieth event, and sends fewer when their time has come', async () => {
  const { track } = startReporter({ flushIntervalMs: 300 });
  // The twentieth call starts the batch itself, with no flush here.
  track(20);
  await relay.received(1);
  expect(relay.usageEvents).toHaveLength(20);
  // One event is far from twenty, so just the interval of 300 ms can send it.
  track();
  await relay.received(2);
  expect(relay.usageEvents).toHaveLength(21);
});

it('takes nothing while it is off, and drops what waits when it is turned off or gets a new id', async () => {
  const { reporter, consent, track } = startReporter({ on: false });
  expect(reporter.track('setting_changed', { key: 'useLocalWhisper' })).toEqual({
    queued: false,
    reason: 'consent',
  });
  consent.set({ usageStatistics: true });
  // Five events stay below the twenty that would start a batch, so they are still waiting when the
  // switch turns.
  track(5);
  consent.set({ usageStatistics: false });
  consent.set({ usageStatistics: true });
  expect(reporter.queueLength).toBe(0);
  track(5);
  consent.resetInstallId();
  // The length is read before flush runs, which shows that the new id alone emptied the queue.
  expect([reporter.queueLength, await reporter.flush()]).toEqual([0, 0]);
  expect(relay.bodies).toEqual([]);
});

it('sends nothing more of a batch that is on its way when the user turns it off', async () => {
  const { reporter, consent, track } = startReporter();
  track();
  // flush takes the events at once but then waits for the client to load, so the change on the
  // next line comes before the first request.
  const sending = reporter.flush();
  consent.set({ usageStatistics: false });
  await sending;
  expect(relay.bodies).toEqual([]);
});

it('keeps the newest two hundred events while it has no id to send them under', async () => {
  // Written by hand because this state, turned on but without an id, is what the store is to find
  // when it opens.
  writeFileSync(join(directory, 'telemetry.json'), '{"usageStatistics":true}');
  const { reporter, track } = startReporter({ on: false });
  // From the twentieth event on each call tries to flush, finds no id and leaves the queue alone.
  // The 201st pushes out the oldest.
  track(201);
  expect([reporter.queueLength, await reporter.flush()]).toEqual([200, 0]);
});

it('loses a batch that fails, and only that', async () => {
  const { reporter, logger, track } = startReporter();
  relay.answers = 'with a failure';
  track(2);
  // Takes over three seconds, because the client pauses and tries again before it gives up.
  expect(await reporter.flush()).toBe(0);
  expect(logger.warn).toHaveBeenCalledWith('Usage statistics flush failed', expect.anything(), 'telemetry');
  relay.answers = 'well';
  // Emptied so that the count below covers the second batch alone.
  relay.usageEvents.length = 0;
  track();
  expect([await reporter.flush(), relay.usageEvents.length]).toEqual([1, 1]);
});

it('sends a last batch at the end, and waits no longer for it than it may', async () => {
  const { reporter, track } = startReporter();
  track(3);
  relay.answers = 'hang';
  const start = performance.now();
  await reporter.shutdown(1500);
  // The bound is generous for slow machines, yet below the ten seconds after which the request
  // would end by itself, so it proves that shutdown didn't wait for that.
  expect(performance.now() - start).toBeLessThan(8000);
  expect(relay.usageEvents).toHaveLength(3);
  // After shutdown the reporter counts as not enabled, which gives the same reason as missing
  // consent.
  expect(reporter.track('model_downloaded', { model_id: 'base' })).toEqual({
    queued: false,
    reason: 'consent',
  });
});

it('names a refused event in the log, cut short', () => {
  const { reporter, logger } = startReporter();
  expect(reporter.track('x'.repeat(99))).toEqual({ queued: false, reason: 'unknown-event' });
  // The event has 99 characters and the log shows the first 64.
  const details = { event: 'x'.repeat(64), reason: 'unknown-event' };
  expect(logger.debug).toHaveBeenCalledWith('Telemetry event rejected', details, 'telemetry');
});

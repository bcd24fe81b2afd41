/*
 * Drives the telemetry module against a fake service and judges it by the calls that the service
 * receives. Each test opens a fresh window, starts the client, lets it see a state, and then
 * compares the complete list of calls, so an event that should have been dropped fails the test as
 * much as a missing one. States reach the client in three ways: as the answer to the first
 * question, as a push, and as the answer to a change of consent.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { TelemetryState } from '../../shared/bridge/applicationRecords.ts';
import { NO_TELEMETRY } from '../../shared/telemetry/telemetryState.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';

/**
 * Both kinds can be sent here, but consent stays as `NO_TELEMETRY` has it; pushing this state
 * therefore switches sending off again.
 */
const available: TelemetryState = {
  ...NO_TELEMETRY,
  crashReportsAvailable: true,
  usageStatisticsAvailable: true,
};

/** A window that has just been opened, before a service that answers with this state. */
async function openWindow(state: () => Partial<TelemetryState>) {
  // `index.ts` creates its client while it loads. Without a reset the next import would return the
  // same client, already started and with the state of the previous test.
  vi.resetModules();
  const service = fakeService({
    telemetryGetState: () => state() as TelemetryState,
    telemetrySetConsent(patch) {
      // Refusing this one patch gives the tests a change of consent that fails.
      if (patch.crashReports === false) throw new Error('gone');
      return { ...available, ...patch };
    },
  });
  onTestFinished(service.stop);
  const telemetry = await import('./index.ts');
  // Lists the arguments of each call without the member's name, so a call without arguments shows
  // up as `[]`.
  const sent = (name: string) =>
    service.calls.filter(([member]) => member === name).map(([, ...values]) => values);
  return { telemetry, service, sent };
}

/**
 * The hook comes in as a prop because every test imports its own copy of the module.
 */
const Shown = ({ useState }: { useState(): TelemetryState }) => <p>{JSON.stringify(useState())}</p>;

it('sends usage events only while the service has said that they are on', async () => {
  const { telemetry, service, sent } = await openWindow(() => ({ usageStatistics: true }));
  const started = telemetry.startTelemetry();
  // The service has not answered yet, so the mirror still holds its initial state and the event is
  // dropped, not queued.
  telemetry.trackTelemetry('early', {});
  await started;
  telemetry.trackTelemetry('onboarding_completed', { setup_mode: 'local' });
  service.push('onTelemetryStateChanged', available);
  telemetry.trackTelemetry('late', {});
  expect(sent('telemetryTrack')).toEqual([
    [{ event: 'onboarding_completed', properties: { setup_mode: 'local' } }],
  ]);
});

it('reports errors from the moment that the user allows it', async () => {
  const { telemetry, service, sent } = await openWindow(() => available);
  await telemetry.startTelemetry();
  telemetry.captureTelemetryException(new Error('off'));
  service.push('onTelemetryStateChanged', { ...available, crashReports: true });
  const failure = new TypeError('on');
  telemetry.captureTelemetryException(failure);
  // No view caught this one: it arrives through the window's listener and is reported with
  // `handled: false`.
  dispatchEvent(new ErrorEvent('error', { error: failure }));
  // An event with a message alone carries no `Error`, so nothing is reported for it.
  dispatchEvent(new ErrorEvent('error', { message: 'ResizeObserver loop' }));
  const report = { name: 'TypeError', message: 'on', stack: failure.stack };
  expect(sent('reportWindowError')).toEqual([
    [{ ...report, handled: true }],
    [{ ...report, handled: false }],
  ]);
});

it('shows a view what the service says, and asks it once', async () => {
  const { telemetry, service, sent } = await openWindow(() => ({ usageStatisticsAvailable: true }));
  const shown = () => screen.getAllByText(/crashReports/).map((view) => JSON.parse(view.textContent));
  render(['one', 'two'].map((view) => <Shown key={view} useState={telemetry.useTelemetryState} />));
  expect(shown()).toEqual([NO_TELEMETRY, NO_TELEMETRY]);
  await act(telemetry.startTelemetry);
  expect(shown()[1]).toEqual({ ...NO_TELEMETRY, usageStatisticsAvailable: true });
  // The whole answer is adopted, not just the patch: `chosen` also has crash reports available,
  // which the first answer did not mention.
  await act(() => telemetry.updateTelemetryConsent({ usageStatistics: true }));
  const chosen = { ...available, usageStatistics: true };
  // The rejection reaches the caller before anything is adopted, so both views keep `chosen`.
  await expect(telemetry.updateTelemetryConsent({ crashReports: false })).rejects.toThrow('gone');
  expect(shown()).toEqual([chosen, chosen]);
  act(() => service.push('onTelemetryStateChanged', available));
  // `[[]]` is a single call without arguments: two views, two changes and a push caused no second
  // question.
  expect([shown()[0], sent('telemetryGetState')]).toEqual([available, [[]]]);
});

it('stays off when the service cannot say anything', async () => {
  const { telemetry, sent } = await openWindow(() => {
    throw new Error('no service');
  });
  // Awaiting this also checks that a failing service does not make the start reject.
  await telemetry.startTelemetry();
  telemetry.trackTelemetry('app', {});
  telemetry.captureTelemetryException(new Error('x'));
  expect([...sent('telemetryTrack'), ...sent('reportWindowError')]).toEqual([]);
});

it('counts changed settings by their names alone', async () => {
  const { telemetry, sent } = await openWindow(() => ({ ...available, usageStatistics: true }));
  const { useSettingsStore: store } = await import('../settings/index.ts');
  await telemetry.startTelemetry();
  const stop = telemetry.trackSettingChanges();
  const { autoPasteEnabled } = store.getState();
  // Two settings change in one step, yet one event is expected, and it carries neither the old nor
  // the new value.
  store.setState({ autoPasteEnabled: !autoPasteEnabled, theme: 'dark' });
  stop();
  // Changes the counted setting once more, to show that `stop` ended the subscription.
  store.setState({ autoPasteEnabled });
  expect(sent('telemetryTrack')).toEqual([
    [{ event: 'setting_changed', properties: { key: 'autoPasteEnabled' } }],
  ]);
});

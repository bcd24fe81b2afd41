/*
 * Tests the update mirror through two rendered views and a fake service. Each test opens its own
 * window with the answers it needs, then pushes states or calls the module and reads back what the
 * views show.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { UpdateState } from '../../shared/bridge/applicationRecords.ts';
import { NO_UPDATES } from '../../shared/updateState.ts';
import { fakeService } from '../bridge/testing/fakeService.ts';

const idle: UpdateState = { ...NO_UPDATES, status: 'idle', supported: true, unsupportedReason: null };
const ready: UpdateState = { ...idle, status: 'ready', version: '2.0.0', percent: 100 };

/**
 * The hook comes in as a prop because the module under test is imported afresh for each window.
 * The state is printed as JSON so that it can be compared whole.
 */
const View = ({ useState }: { useState(): UpdateState }) => <p>{JSON.stringify(useState())}</p>;

/** A window with two views of the updates. */
async function openWindow(answers: Parameters<typeof fakeService>[0]) {
  // The mirror lives at module level and would carry its state into the next test. The fake
  // service has to stand before the import, since the module reads the bridge's members as it
  // loads.
  vi.resetModules();
  const service = fakeService(answers);
  onTestFinished(service.stop);
  const updates = await import('./index.ts');
  const views = ['one', 'two'].map((view) => <View key={view} useState={updates.useUpdateState} />);
  // The asynchronous act lets the first answer arrive before anything is checked.
  await act(async () => void render(views));
  const shown = () => screen.getAllByText(/status/).map((view) => JSON.parse(view.textContent));
  return { updates, service, shown };
}

it('shows every view what the service says, and asks it once', async () => {
  const { updates, service, shown } = await openWindow({
    updatesGetState: () => idle,
    updatesSetAutoInstall: (autoInstall) => ({ ...idle, autoInstall }),
    updatesRestart: () => ({ result: 'deferred', state: { ...ready, restartPending: true } }),
  });
  expect(shown()).toEqual([idle, idle]);
  await act(() => updates.setUpdateAutoInstall(false));
  expect(shown()[1]).toEqual({ ...idle, autoInstall: false });
  act(() => service.push('onUpdatesStateChanged', ready));
  expect(shown()[0]).toEqual(ready);
  expect(await act(updates.restartToInstallUpdate)).toBe('deferred');
  expect(shown()[0]).toEqual({ ...ready, restartPending: true });
  // Two views and several changes must still lead to a single question.
  expect(service.calls.filter(([member]) => member === 'updatesGetState')).toHaveLength(1);
});

it('knows of no updates until the service can say something', async () => {
  const { updates, service, shown } = await openWindow({
    updatesGetState: () => Promise.reject(new Error('not yet')),
    updatesCheck: () => Promise.reject(new Error('gone')),
  });
  // The first question was refused, so the views keep the initial value.
  expect(shown()).toEqual([NO_UPDATES, NO_UPDATES]);
  act(() => service.push('onUpdatesStateChanged', ready));
  // The failed check must reach the caller without wiping out the state that was pushed before.
  await expect(updates.checkForUpdates()).rejects.toThrow('gone');
  expect(shown()).toEqual([ready, ready]);
});

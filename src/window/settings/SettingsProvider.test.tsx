/*
 * Renders the provider over a fake service and checks which requests reach it, first from the
 * opening exchange and then from changes to the settings. Each recorded call is an array with the
 * member's name first and its arguments after it. The last test uses the hook without a provider
 * around it.
 */
import { act, render, renderHook, screen } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { SettingsProvider, useSettings } from './SettingsProvider.tsx';
import { getSettings } from './settings.ts';

const Model = () => useSettings().whisperModel;

test('a window starts its exchange once and tells the service what it keeps, again after each change', async () => {
  const service = fakeService();
  onTestFinished(service.stop);
  const told = (...members: string[]) => service.calls.filter(([member]) => members.includes(member));
  // Both providers run their effect, so the single 'syncStartupPreferences' shows that the
  // exchange is not started a second time.
  render(
    <SettingsProvider>
      <SettingsProvider>
        <Model />
      </SettingsProvider>
    </SettingsProvider>,
  );
  // After its first picture, or a while after a start without one
  await vi.waitFor(() => expect(told('syncStartupPreferences')).toHaveLength(1), 3000);
  expect(service.calls.slice(0, 5).map(([member]) => member)).toEqual([
    'getSecretKeyStatus',
    'getSecretKeyHosts',
    'getCortiClientId',
    'syncRetentionSettings',
    'syncStartupPreferences',
  ]);
  expect(told('syncRetentionSettings')).toEqual([
    [
      'syncRetentionSettings',
      { audioRetentionDays: 30, transcriptRetentionDays: 0, dataRetentionEnabled: true },
    ],
  ]);
  // The exchange takes many requests, and what changes meanwhile is not told again.
  service.push('onSettingUpdated', { key: 'activationMode', value: 'push' });
  expect(getSettings().activationMode).toBe('push');
  // Waits for this request before the list is emptied, so that it cannot turn up among the calls
  // that the changes cause.
  await vi.waitFor(() => expect(told('modelGetAll')).toHaveLength(1));

  service.calls.length = 0;
  act(() => {
    getSettings().setWhisperModel('turbo');
    getSettings().setTheme('dark');
    getSettings().setAudioRetentionDays(7);
  });
  expect(screen.getByText('turbo')).toBeDefined();
  // Three changes lead to two calls, as the theme causes none. `toMatchObject` also compares the
  // length of an array, so a third call would fail here.
  expect(service.calls).toMatchObject([
    ['syncStartupPreferences', { localTranscriptionProvider: 'whisper', model: 'turbo', language: 'auto' }],
    ['syncRetentionSettings', { audioRetentionDays: 7 }],
  ]);
});

test('settings are not at hand outside their provider', () => {
  // React also reports the thrown error on the console, which would fill the test output.
  vi.spyOn(console, 'error').mockReturnValue();
  expect(() => renderHook(useSettings)).toThrow('useSettings must be used within a SettingsProvider');
  vi.restoreAllMocks();
});

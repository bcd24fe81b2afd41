import { useSyncExternalStore } from 'react';
import type { TelemetryState } from '../../shared/bridge/applicationRecords.ts';
import { changedTelemetrySettingKeys } from '../../shared/telemetry/telemetryShared.ts';
import { bridge } from '../bridge/index.ts';
import { useSettingsStore } from '../settings/index.ts';
import { TelemetryClient } from './telemetryClient.ts';

const client = new TelemetryClient(bridge);

export const {
  startTelemetry,
  trackTelemetry,
  captureTelemetryException,
  updateTelemetryConsent,
  requestTelemetryInstallIdReset,
} = client;

/** What may be sent, and what the user lets be sent. */
export const useTelemetryState = (): TelemetryState =>
  useSyncExternalStore(client.mirror.subscribe, client.mirror.get);

/** Counts the settings that change from now on, by name alone. Answers the end of it. */
export const trackSettingChanges = (): (() => void) =>
  useSettingsStore.subscribe((now, before) => {
    for (const key of changedTelemetrySettingKeys(before, now)) trackTelemetry('setting_changed', { key });
  });

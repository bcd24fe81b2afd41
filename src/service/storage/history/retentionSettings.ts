import type { RetentionSettings } from '../../../shared/bridge/history.ts';

/** Stand in until the user's own settings are known. Nothing is deleted by them. */
export const DEFAULT_RETENTION_SETTINGS: RetentionSettings = {
  audioRetentionDays: 30,
  transcriptRetentionDays: 0,
  dataRetentionEnabled: true,
};

function wholeDays(value: unknown, current: number): number {
  const days = Math.trunc(Number(value));
  return Number.isFinite(days) && days >= 0 ? days : current;
}

/** A field that makes no sense keeps its current value. */
export function applyRetentionSettings(
  current: RetentionSettings,
  incoming: Partial<Record<keyof RetentionSettings, unknown>>,
): { changed: boolean; settings: RetentionSettings } {
  const { dataRetentionEnabled: enabled } = incoming;
  const settings: RetentionSettings = {
    audioRetentionDays: wholeDays(incoming.audioRetentionDays, current.audioRetentionDays),
    transcriptRetentionDays: wholeDays(incoming.transcriptRetentionDays, current.transcriptRetentionDays),
    dataRetentionEnabled: typeof enabled === 'boolean' ? enabled : current.dataRetentionEnabled,
  };
  const fields = Object.keys(settings) as Array<keyof RetentionSettings>;
  return { changed: fields.some((field) => settings[field] !== current[field]), settings };
}

/*
 * Answers from the settings whether at least one of three kinds of calendar is connected.
 */
import type { SettingsState } from '../settings/index.ts';

type Calendars = Pick<SettingsState, 'gcalConnected' | 'mcalConnected' | 'appleCalendarConnected'>;

/** Some account's calendars can be read. */
export const hasCalendar = (settings: Calendars): boolean =>
  settings.gcalConnected || settings.mcalConnected || settings.appleCalendarConnected;

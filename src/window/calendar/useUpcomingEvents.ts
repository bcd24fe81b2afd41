import { useEffect, useState } from 'react';
import { NewestRequest } from '../../shared/async/newestRequest.ts';
import type { CalendarEvent } from '../../shared/bridge/calendarRecords.ts';
import { hasOtherAttendees } from '../../shared/calendar/attendees.ts';
import { bridge } from '../bridge/index.ts';
import { useSettingsStore } from '../settings/index.ts';
import { hasCalendar } from './hasCalendar.ts';

const LOOKAHEAD_DAYS = 7;
const NONE: readonly CalendarEvent[] = [];

/** The rest of today and the six days after it. */
function getLookaheadMinutes(): number {
  const end = new Date();
  end.setDate(end.getDate() + LOOKAHEAD_DAYS);
  return Math.ceil((end.setHours(0, 0, 0, 0) - Date.now()) / 60_000);
}

/** The coming week's meetings with other people. It is loading only until the first answer, not at every sync. */
export function useUpcomingEvents(): {
  events: readonly CalendarEvent[];
  isLoading: boolean;
  isConnected: boolean;
} {
  const isConnected = useSettingsStore(hasCalendar);
  const [events, setEvents] = useState<CalendarEvent[] | null>(null);

  useEffect(() => {
    if (!isConnected) return;
    const requests = new NewestRequest();
    const load = async () => {
      const isNewest = requests.begin();
      const answer = await bridge.gcalGetUpcomingEvents(getLookaheadMinutes()).catch(() => null);
      if (isNewest()) setEvents(answer?.events.filter(hasOtherAttendees) ?? []);
    };
    void load();
    const stops = [
      bridge.onGcalEventsSynced(load),
      bridge.onMcalEventsSynced(load),
      bridge.onAcalEventsSynced(load),
    ];
    return () => {
      requests.begin();
      setEvents(null);
      for (const stop of stops) stop();
    };
  }, [isConnected]);

  return { events: events ?? NONE, isLoading: isConnected && events === null, isConnected };
}

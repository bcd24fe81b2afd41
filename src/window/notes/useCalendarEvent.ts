import { useEffect, useState } from 'react';
import type { CalendarEvent } from '../../shared/bridge/calendarRecords.ts';
import { bridge } from '../bridge/index.ts';

/** The event that a note is linked to. Null also when it cannot be read. */
export function useCalendarEvent(eventId: string | null): CalendarEvent | null {
  const [read, setRead] = useState<{ eventId: string; event: CalendarEvent | null }>();
  useEffect(() => {
    if (!eventId) return;
    let isWanted = true;
    bridge.gcalGetEvent(eventId).then(
      ({ success, event }) => isWanted && setRead({ eventId, event: success ? event : null }),
      () => undefined,
    );
    return () => {
      isWanted = false;
    };
  }, [eventId]);
  return read?.eventId === eventId ? read.event : null;
}

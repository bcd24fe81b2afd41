import { useMemo } from 'react';
import type { CalendarAttendee } from '../../../shared/bridge/calendarRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import { bridge } from '../../bridge/index.ts';
import { inBackground } from '../../inBackground.ts';
import { useRefusalToast } from './useRefusalToast.ts';
import { useStandIn } from './useStandIn.ts';

export type Participants = ReturnType<typeof useParticipants>;

const normal = (email: string): string => email.trim().toLowerCase();

/** Who attended a note, as the user has last left the list. */
export function useParticipants({
  id: noteId,
  participants: storedText,
}: Pick<NoteItem, 'id' | 'participants'>) {
  const refuse = useRefusalToast();
  const shown = useStandIn(
    storedText,
    useMemo(() => parseAttendeeList(storedText), [storedText]),
  );
  const list = shown.value;
  const has = (email: string) => list.some((attendee) => normal(attendee.email ?? '') === normal(email));

  async function save(edited: CalendarAttendee[]): Promise<void> {
    shown.show(edited);
    const answer = await bridge
      .updateNote(noteId, { participants: JSON.stringify(edited) })
      .catch(() => null);
    if (answer?.success) return;
    shown.drop();
    refuse('notes.transcript.saveFailed');
  }

  return {
    list,
    has,
    add(typed: string, displayName: string | null): void {
      const email = normal(typed);
      if (!email || has(email)) return;
      void save([...list, { email, displayName, responseStatus: null, self: false }]);
      inBackground(bridge.upsertContact({ email, displayName }), 'Failed to save a contact', 'meeting');
    },
    remove(gone: CalendarAttendee): void {
      void save(list.filter((attendee) => (gone.email ? attendee.email !== gone.email : attendee !== gone)));
    },
  };
}

import { createContext, use } from 'react';
import type { CalendarAttendee } from '../../../../shared/bridge/calendarRecords.ts';
import type { SpeakerChoiceProfile } from '../../../../shared/meetings/view/index.ts';
import type { SpeakerActions } from '../../../meetings/note/useSpeakerEdits.ts';

/** What the page of a note hands to every place where a speaker can be named. */
interface SpeakerNaming extends SpeakerActions {
  speakerProfiles: readonly SpeakerChoiceProfile[];
  /** Of this note's voices that are saved. */
  profileIds: Readonly<Record<string, number | null>>;
  participants: readonly CalendarAttendee[];
}

export const SpeakerNamingContext = createContext<SpeakerNaming | null>(null);

export function useSpeakerNaming(): SpeakerNaming {
  const naming = use(SpeakerNamingContext);
  if (!naming) throw new Error('Speakers are named on the page of a note');
  return naming;
}

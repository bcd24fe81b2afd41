import type { SpeakerCorrection, SpeakerMapping } from '../../../shared/bridge/speakerRecords.ts';
import type { RowChange } from '../../storage/speakers/rowChanges.ts';
import type { SpeakerProfileRow, Speakers } from '../../storage/speakers/speakers.ts';

export interface SpeakerName {
  noteId: number;
  speakerId: string;
  displayName: string;
  email?: string | null;
  profileId?: number | null;
}

export interface Naming {
  naming: SpeakerName;
  isNamesake: boolean;
  isJoined: boolean;
  /** Whether the system had named the voice before the user did, whose names its lines then bear. */
  wasAutomatic: boolean;
  /** The user's last naming of the voice. */
  former: DoneNaming | null;
  /** That one was wrong, and has been taken back. */
  isPutRight: boolean;
}

/** With all that it has taught, made or ruled out. It is stored: what joins later may be missing. */
export interface DoneNaming extends Naming {
  changes: readonly RowChange[];
  /** The voices that its people were known by then. Any other has got their name by what they learned. */
  known: ReadonlySet<string>;
  /** Has a record of its own. */
  correction: SpeakerCorrection | null;
}

interface ChangedPerson {
  id: number;
  before: SpeakerProfileRow | null;
  after: SpeakerProfileRow | null;
}

/** Names a voice, by what a window calls it or by its row. */
export const keyOf = (voice: Pick<SpeakerName, 'noteId' | 'speakerId'> | SpeakerMapping): string =>
  'noteId' in voice ? `${voice.noteId} ${voice.speakerId}` : `${voice.note_id} ${voice.speaker_id}`;

export const peopleIn = (changes: readonly RowChange[]): ChangedPerson[] =>
  changes.flatMap(({ table, before, after }) =>
    table === 'speaker_profiles' ? ({ id: (before ?? after)?.id, before, after } as ChangedPerson) : [],
  );

export const namedVoices = (
  speakers: Pick<Speakers, 'getProfileMappings'>,
  changes: readonly RowChange[],
): SpeakerMapping[] => peopleIn(changes).flatMap(({ id }) => speakers.getProfileMappings(id));

import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { MappingState, SpeakerProfileRow } from '../../storage/speakers/speakers.ts';

interface Naming {
  mapping: MappingState | null;
  /** Before it learned this voice. Null where the naming made it. */
  personBefore: SpeakerProfileRow | null;
  personAfter: SpeakerProfileRow | null;
  /** Whom the voice had been taken for, with what they had learned from it and without. */
  mistaken: { learned: SpeakerProfileRow; without: SpeakerProfileRow } | null;
}

type Profiles = Pick<DatabaseManager, 'speakers'>;

const keyOf = (noteId: number, speakerId: string): string => `${noteId} ${speakerId}`;

const voiceOf = ({ embedding, sample_count }: SpeakerProfileRow) => ({ embedding, sample_count });

const isSameVoice = (one: SpeakerProfileRow, other: SpeakerProfileRow): boolean =>
  one.sample_count === other.sample_count && Buffer.compare(one.embedding, other.embedding) === 0;

/** What the user's last naming of each voice has replaced, for as long as the application runs. */
export class FormerNamings {
  readonly #namings = new Map<string, Naming>();

  remember(noteId: number, speakerId: string, naming: Naming): void {
    this.#namings.set(keyOf(noteId, speakerId), naming);
  }

  /** The voice is somebody else's after all. A person who has learned more since keeps all of it. */
  unlearn({ speakers }: Profiles, noteId: number, speakerId: string, personId: number): Naming['mistaken'] {
    const { personBefore, personAfter } = this.#namings.get(keyOf(noteId, speakerId)) ?? {};
    const learned = speakers.getProfile(personId);
    if (!learned || !personBefore || personAfter?.id !== personId || !isSameVoice(learned, personAfter))
      return null;
    return { learned, without: speakers.updateProfile(learned, voiceOf(personBefore)) };
  }

  /** Newest first, with the people whose own names came back. One who has learned more since keeps all of it. */
  takeBack({ speakers }: Profiles, noteId: number, speakerIds: readonly string[]) {
    let isJoinedForGood = false;
    const renamed = speakerIds.toReversed().flatMap((speakerId) => {
      const naming = this.#namings.get(keyOf(noteId, speakerId));
      if (!naming) return [];
      this.#namings.delete(keyOf(noteId, speakerId));
      const { mapping, personBefore, personAfter, mistaken } = naming;
      const former = speakers.getProfile(mistaken?.learned.id);
      if (former && mistaken && isSameVoice(former, mistaken.without))
        speakers.updateProfile(former, voiceOf(mistaken.learned));
      if (mapping) speakers.restoreSpeakerMapping(noteId, speakerId, mapping);
      else speakers.removeSpeakerMapping(noteId, speakerId);
      const person = speakers.getProfile(personAfter?.id);
      if (!person || !personAfter) return [];
      if (!isSameVoice(person, personAfter)) {
        isJoinedForGood = true;
        return [];
      }
      if (personBefore) {
        speakers.updateProfile(person, personBefore);
        const isRenamed = person.display_name !== personBefore.display_name;
        return isRenamed ? [{ person: personBefore, formerName: person.display_name }] : [];
      }
      speakers.deleteProfileIfUnused(person.id);
      return [];
    });
    return { renamed, isJoinedForGood };
  }
}

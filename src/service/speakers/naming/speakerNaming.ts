import type { RecordingWriteOptions, TranscriptBusyRefusal } from '../../../shared/bridge/meetingRecords.ts';
import type {
  NamingOptions,
  SpeakerCorrection,
  SpeakerCorrectionUndoResult,
  SpeakerMapping,
  SpeakerRefusal,
} from '../../../shared/bridge/speakerRecords.ts';
import { editDistance } from '../../../shared/editDistance.ts';
import { mailboxOf } from '../../../shared/emailAddress.ts';
import {
  isRecordingWrite,
  transcriptBusyRefusal,
} from '../../../shared/meetings/transcript/transcriptBusy.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { MAPPING_SOURCES } from '../../../shared/speakers/constants.ts';
import { cosineSimilarity, toBlob, voiceOf } from '../../../shared/speakers/voiceVector.ts';
import { NOTE_NOT_FOUND, type SpeakerProfileRow } from '../../storage/speakers/speakers.ts';
import { positiveIdOrNull } from '../../storage/values.ts';
import { announceNotes } from '../announceNotes.ts';
import { mappingState } from '../matching/correctionRecord.ts';
import { isAutomaticSource, mappingSource } from '../matching/mappingSource.ts';
import { noteCalendarContext } from '../matching/noteCalendarContext.ts';
import { propagateSpeakerCorrection } from '../matching/speakerCorrection.ts';
import { undoSpeakerCorrection } from '../matching/undoSpeakerCorrection.ts';
import { keepPersonName } from '../meeting/participants.ts';
import { readTranscript } from '../storedTranscript.ts';
import type { AutomaticNaming } from './automaticNaming.ts';
import { FormerNamings } from './formerNamings.ts';
import type { NamingNeeds } from './namingNeeds.ts';
import { renamePerson } from './renamePerson.ts';

/** A profile this close to a voice was made from it, not merely matched to it: a new name renames the person. */
const SAME_VOICE_RENAME = 0.97;

/** An initial, as in "a.wood@firm.test", stands for any name. */
const wordsOf = (text: string) => text.toLowerCase().match(/\p{L}{2,}/gu) ?? [];

/**
 * Corrects or shortens the person's name. A wholly different one says that somebody else spoke, who must not get the
 * person's address: later invitations would bring that name in place of the person's own.
 */
function isLikeNameOf(name: string, { display_name, email }: SpeakerProfileRow): boolean {
  const known = wordsOf(`${display_name} ${mailboxOf(email ?? '')}`);
  return wordsOf(name).some((word) =>
    known.some((other) => {
      const [shorter, longer] = word.length < other.length ? [word, other] : [other, word];
      return longer.startsWith(shorter) || editDistance(word, other) <= longer.length / 3;
    }),
  );
}

export interface SpeakerName {
  noteId: number;
  speakerId: string;
  displayName: string;
  email?: string | null;
  profileId?: number | null;
}

type Named = { success: true; profileId: number | null; correction: SpeakerCorrection | null };

/** What the user does to the speakers of a note, with all that follows from it in other meetings. */
export class SpeakerNaming {
  readonly #needs: NamingNeeds;
  readonly #automatic: AutomaticNaming;
  readonly #former = new FormerNamings();

  constructor(needs: NamingNeeds, automatic: AutomaticNaming) {
    this.#needs = needs;
    this.#automatic = automatic;
  }

  /** The window writes the name into the note's own lines once it has the answer. */
  setSpeakerMapping(naming: SpeakerName, options?: NamingOptions): Named | SpeakerRefusal {
    const { database, liveVoicesOf, namesChanged } = this.#needs;
    const { noteId, speakerId } = naming;
    const refusal = isRecordingWrite(options) ? null : this.#busyRefusal(noteId);
    if (refusal) return refusal;
    const note = database.notes.getNote(noteId);
    if (!note) return NOTE_NOT_FOUND;
    // Whether this is a correction depends on who picked the name that stands now.
    const prior = database.speakers.getSpeakerMapping(noteId, speakerId);
    const wasAutomatic = prior && isAutomaticSource(mappingSource(prior, readTranscript(note.transcript)));
    const { profileId, name, person, personBefore, formerNames, mistaken } = database.operation(
      'Error naming a speaker',
      () => {
        const saved = this.#save(naming, prior, options?.isNamesake === true);
        const formerId = prior?.profile_id ?? saved.profileId;
        const isCorrected = formerId !== null && formerId !== saved.profileId;
        const mistaken = isCorrected ? this.#former.unlearn(database, noteId, speakerId, formerId) : null;
        return { ...saved, mistaken };
      },
    );
    this.#former.remember(noteId, speakerId, {
      mapping: mappingState(prior),
      personBefore,
      personAfter: database.speakers.getProfile(profileId),
      mistaken,
    });
    this.#learnCalendarGroupMembers(noteId);
    if (person && formerNames.length > 0)
      this.#announceSpeakerNotes(
        renamePerson(database, { id: person.id, display_name: name }, formerNames, noteId),
      );
    liveVoicesOf(noteId)?.mapSpeaker(speakerId, profileId, name, noteId);
    namesChanged(noteId);
    const correction = wasAutomatic ? this.#propagateSpeakerCorrection(prior, profileId) : null;
    return { success: true, profileId, correction };
  }

  /** The profile and the transcript stay as they are. */
  removeSpeakerMapping(noteId: number, speakerId: string): { success: true } | TranscriptBusyRefusal {
    const refusal = this.#busyRefusal(noteId);
    if (refusal) return refusal;
    this.#needs.database.speakers.removeSpeakerMapping(noteId, speakerId);
    this.#learnCalendarGroupMembers(noteId);
    this.#needs.namesChanged(noteId);
    return { success: true };
  }

  /** The window puts the note's own lines back. */
  takeBackSpeakerMappings(
    noteId: number,
    speakerIds: readonly string[],
  ): { success: true; isJoinedForGood: boolean } | TranscriptBusyRefusal {
    const { database, namesChanged } = this.#needs;
    const refusal = this.#busyRefusal(noteId);
    if (refusal) return refusal;
    const { renamed, isJoinedForGood } = database.operation('Error taking a name back', () =>
      this.#former.takeBack(database, noteId, speakerIds),
    );
    for (const { person, formerName } of renamed)
      this.#announceSpeakerNotes(renamePerson(database, person, [formerName], noteId));
    this.#learnCalendarGroupMembers(noteId);
    namesChanged(noteId);
    return { success: true, isJoinedForGood };
  }

  saveNoteSpeakerEmbeddings(
    noteId: number,
    embeddings: Readonly<Record<string, number[]>>,
    options?: RecordingWriteOptions,
  ): { success: true } | SpeakerRefusal {
    const refusal = isRecordingWrite(options) ? null : this.#busyRefusal(noteId);
    if (refusal) return refusal;
    const blobs = Object.entries(embeddings).map(([speakerId, values]) => [
      speakerId,
      toBlob(Float32Array.from(values)),
    ]);
    const saved = this.#needs.database.speakers.saveNoteSpeakerEmbeddings(noteId, Object.fromEntries(blobs));
    if (saved.success) this.#automatic.tryAutoLabelOneOnOne(noteId);
    return saved;
  }

  attachSpeakerEmail(profileId: number, address: string | null) {
    const { database, logger } = this.#needs;
    try {
      const { id, display_name, email, sample_count } = database.speakers.attachEmailToProfile(
        profileId,
        address,
      );
      this.#automatic.retroactiveMapping();
      return { success: true, profile: { id, display_name, email, sample_count } };
    } catch (error) {
      logger.error('Failed to attach email to speaker profile', error);
      return { success: false, error: messageOf(error) };
    }
  }

  undoSpeakerCorrection(given: unknown): SpeakerCorrectionUndoResult {
    const { database, logger } = this.#needs;
    const id = positiveIdOrNull(given);
    if (id === null) return { success: false, error: 'invalid-id' };
    try {
      const undone = undoSpeakerCorrection(database, id, { isNoteBusy: (noteId) => this.#isBusy(noteId) });
      if (undone.success) this.#announceSpeakerNotes(undone.noteIds);
      return undone;
    } catch (error) {
      logger.warn('Speaker correction undo failed', { id, error: messageOf(error) }, 'speaker');
      return { success: false, error: 'failed' };
    }
  }

  #save(
    { noteId, speakerId, displayName, email = null, profileId }: SpeakerName,
    prior: SpeakerMapping | null,
    isNamesake: boolean,
  ) {
    const { database, liveVoicesOf } = this.#needs;
    const { speakers } = database;
    const voice =
      voiceOf(speakers.getNoteSpeakerEmbedding(noteId, speakerId)) ??
      liveVoicesOf(noteId)?.getSpeakerEmbedding(speakerId);
    const before = isNamesake ? null : this.#renamableProfile(prior, voice);
    let target = profileId ? speakers.getProfile(profileId) : before;
    const addressee = speakers.findProfileByEmail(email);
    const known = target ?? addressee;
    const name = keepPersonName(displayName, known?.display_name);
    const people = [speakers.findSpeakerProfile(name, email, target?.id), addressee];
    if (target?.email && !profileId && !email && !isLikeNameOf(name, target))
      speakers.attachEmailToProfile(target.id, null);
    if (voice) {
      // Makes one person of the two, where the address belongs to another profile.
      target = isNamesake
        ? speakers.insertProfile({ display_name: name, email, embedding: toBlob(voice), sample_count: 1 })
        : speakers.upsertSpeakerProfile(name, email, toBlob(voice), target?.id);
      this.#automatic.retroactiveMapping();
    }
    const person = target ?? known;
    if (person && person.display_name !== name) speakers.renameSpeakerProfile(person.id, name);
    speakers.setSpeakerMapping(noteId, speakerId, target?.id ?? null, name, { source: MAPPING_SOURCES.USER });
    const formerNames = [known, voice && addressee].flatMap((profile) => profile?.display_name ?? []);
    return {
      profileId: target?.id ?? null,
      name,
      person,
      personBefore: people.find((one) => one?.id === target?.id) ?? null,
      formerNames: formerNames.filter((former) => former !== name),
    };
  }

  #renamableProfile(
    prior: SpeakerMapping | null,
    voice: Float32Array | null | undefined,
  ): SpeakerProfileRow | null {
    const { database, settings } = this.#needs;
    const profile = database.speakers.getProfile(prior?.profile_id);
    const saved = voiceOf(profile?.embedding);
    if (!prior || !profile || !voice || !saved) return null;
    const likeness = cosineSimilarity(voice, saved);
    if (likeness >= SAME_VOICE_RENAME) return profile;
    // The pass after a meeting has heard the voice anew. Nobody else has taught the person anything
    const isNamedHereAlone =
      profile.sample_count === 1 &&
      prior.source === MAPPING_SOURCES.USER &&
      database.speakers
        .getProfileMappings(profile.id)
        .every((other) => other.note_id === prior.note_id || isAutomaticSource(mappingSource(other, null)));
    return isNamedHereAlone && likeness >= settings.speakerConfirmThreshold ? profile : null;
  }

  /** The user's own rename is saved already, and stands whatever happens here. */
  #propagateSpeakerCorrection(prior: SpeakerMapping, toProfileId: number | null): SpeakerCorrection | null {
    const { database, settings, readAudioMeta, logger } = this.#needs;
    const { note_id: noteId, speaker_id: speakerId, profile_id: fromProfileId } = prior;
    if (fromProfileId === null || toProfileId === null) return null;
    try {
      const correction = propagateSpeakerCorrection(database, {
        noteId,
        speakerId,
        fromProfileId,
        toProfileId,
        correctedEmbedding: database.speakers.getNoteSpeakerEmbedding(noteId, speakerId),
        confirmAt: settings.speakerConfirmThreshold,
        calendarOf: (note) => noteCalendarContext(database, note, { readAudioMeta }),
        skipNote: (other) => this.#isBusy(other),
      });
      if (!correction) return null;
      const { id: correctionId, switched, review, notes } = correction;
      this.#announceSpeakerNotes(notes.map((note) => note.noteId));
      logger.info(
        'Speaker correction followed the voice',
        { noteId, correctionId, switched, review },
        'speaker',
      );
      return correction;
    } catch (error) {
      logger.warn('Speaker correction propagation failed', { noteId, error: messageOf(error) }, 'speaker');
      return null;
    }
  }

  #announceSpeakerNotes(noteIds: readonly number[]): void {
    const { database, push, namesChanged, logger } = this.#needs;
    announceNotes(database.notes, push, noteIds, (error) =>
      logger.warn('Speaker correction note announce failed', { error: messageOf(error) }, 'speaker'),
    );
    for (const noteId of noteIds) namesChanged(noteId);
  }

  #learnCalendarGroupMembers(noteId: number): void {
    const { database, logger } = this.#needs;
    try {
      database.calendarGroups.refreshCalendarGroupMembersForNote(noteId);
    } catch (error) {
      logger.warn('Learning calendar group members failed', { noteId, error: messageOf(error) }, 'speaker');
    }
  }

  #isBusy(noteId: number): boolean {
    return this.#needs.transcriptBusyState(noteId) !== null;
  }

  #busyRefusal(noteId: number): TranscriptBusyRefusal | null {
    const busy = this.#needs.transcriptBusyState(noteId);
    return busy && transcriptBusyRefusal(busy);
  }
}

import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { YOU_SPEAKER_KEY } from '../../../shared/meetings/transcript/segmentFields.ts';
import type { GroupedItem } from '../../../shared/speakers/grouping/linkRules.ts';
import { norm, toFloat32, unit } from '../../../shared/speakers/voiceVector.ts';
import type { NoteSpeakerEmbeddingRow } from '../../storage/speakers/speakers.ts';
import type { DirectorySnapshot } from '../../storage/speakers/voiceDirectoryRecords.ts';
import type { PreparedNote } from './preparedNotes.ts';

/** A voice with fewer long turns has a fingerprint that says little. */
const LOW_EVIDENCE_TURNS = 2;

/** An unnamed voice of one meeting. */
export interface VoiceItem extends GroupedItem {
  kind: 'voice';
  noteId: number;
  speakerId: string;
  /** The length of its stored fingerprint. */
  rawNorm: number;
}

/** A saved person. Its notes are those in which it names a speaker. */
export interface AnchorItem extends GroupedItem {
  kind: 'profile';
  profileId: number;
  name: string;
  email: string | null;
}

export type DirectoryItem = VoiceItem | AnchorItem;

export const voiceKey = (noteId: number, speakerId: string): string => `v:${noteId}:${speakerId}`;
export const profileKey = (profileId: number): string => `p:${profileId}`;

export const isVoice = (item: DirectoryItem): item is VoiceItem => item.kind === 'voice';

function inviteesOf(note: PreparedNote, selfEmails: ReadonlySet<string>): Set<string> | null {
  const emails = note.participants.flatMap(({ email }) => normalizeEmail(email) ?? []);
  const others = new Set(emails.filter((email) => !selfEmails.has(email)));
  return note.calendarOpen || others.size === 0 ? null : others;
}

/** The call voices that nobody has named or skipped, by note and speaker. The first one sets the dimension. */
export function collectVoices(
  { embeddings, mappings, skippedKeys, splitSides }: DirectorySnapshot,
  noteById: ReadonlyMap<number, PreparedNote>,
  selfEmails: ReadonlySet<string>,
): VoiceItem[] {
  const mapped = new Set(mappings.map(({ note_id, speaker_id }) => voiceKey(note_id, speaker_id)));
  const voiceOf = ({
    note_id: noteId,
    speaker_id: speakerId,
    embedding,
  }: NoteSpeakerEmbeddingRow): VoiceItem[] => {
    const [key, note, raw] = [voiceKey(noteId, speakerId), noteById.get(noteId), toFloat32(embedding)];
    const vector = unit(raw);
    if (!note || !raw || !vector || speakerId === YOU_SPEAKER_KEY || mapped.has(key) || skippedKeys.has(key))
      return [];
    const heard = note.voices.get(speakerId);
    if (!heard?.isUnnamed) return [];
    const constraints = {
      notes: new Set([noteId]),
      profiles: 0,
      invitees: inviteesOf(note, selfEmails),
      splits: splitSides.get(key),
    };
    const lowEvidence = heard.longTurns < LOW_EVIDENCE_TURNS;
    return [
      { kind: 'voice', key, noteId, speakerId, vector, rawNorm: norm(raw), lowEvidence, ...constraints },
    ];
  };
  const voices = embeddings
    .toSorted((a, b) => a.note_id - b.note_id || a.speaker_id.localeCompare(b.speaker_id))
    .flatMap(voiceOf);
  return voices.filter(({ vector }) => vector.length === voices[0]?.vector.length);
}

/** The saved people whose voice can be compared, by id. A dimension of 0 takes any. */
export function collectAnchors(
  { profiles, mappings }: Pick<DirectorySnapshot, 'profiles' | 'mappings'>,
  dimension: number,
  splitSides?: DirectorySnapshot['splitSides'],
): AnchorItem[] {
  return profiles
    .toSorted((a, b) => a.id - b.id)
    .flatMap(({ id, display_name: name, embedding, ...profile }) => {
      const [key, vector, email] = [profileKey(id), unit(embedding), normalizeEmail(profile.email)];
      if (!vector || (dimension > 0 && vector.length !== dimension)) return [];
      const notes = new Set(
        mappings.filter(({ profile_id }) => profile_id === id).map(({ note_id }) => note_id),
      );
      const constraints = {
        notes,
        profiles: 1,
        invitees: email ? new Set([email]) : null,
        splits: splitSides?.get(key),
      };
      return [
        {
          kind: 'profile' as const,
          key,
          profileId: id,
          name,
          email,
          vector,
          lowEvidence: false,
          ...constraints,
        },
      ];
    });
}

import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { YOU_SPEAKER_KEY } from '../../../shared/meetings/transcript/segmentFields.ts';
import { norm, toFloat32, unit } from '../../../shared/speakers/voiceVector.ts';
import type { NoteSpeakerEmbeddingRow } from '../../storage/speakers/speakers.ts';
import type { DirectorySnapshot, SplitSides } from '../../storage/speakers/voiceDirectoryRecords.ts';
import type { PreparedNote } from './preparedNotes.ts';

/** A voice with fewer long turns has a fingerprint that says little. */
const LOW_EVIDENCE_TURNS = 2;

/** What limits which others an item, or a cluster of items, may join. */
export interface ClusterState {
  notes: ReadonlySet<number>;
  /** How many saved profiles are in it. */
  profiles: number;
  /** It is one of these people; null where no calendar says. */
  invitees: ReadonlySet<string> | null;
  splits: SplitSides | undefined;
}

interface Item extends ClusterState {
  key: string;
  /** Of length 1. */
  vector: Float32Array;
  lowEvidence: boolean;
}

/** An unnamed voice of one meeting. */
export interface VoiceItem extends Item {
  kind: 'voice';
  noteId: number;
  speakerId: string;
  /** The length of its stored fingerprint. */
  rawNorm: number;
}

/** A saved person. Its notes are those in which it names a speaker. */
export interface AnchorItem extends Item {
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

function shareAny<Value>(a: ReadonlySet<Value>, b: ReadonlySet<Value>): boolean {
  const [few, many] = a.size <= b.size ? [a, b] : [b, a];
  for (const value of few) if (many.has(value)) return true;
  return false;
}

/** Why two clusters can never be one person; null where they can. */
export function cannotLink(
  a: ClusterState,
  b: ClusterState,
): 'same-note' | 'two-profiles' | 'calendar' | 'split' | null {
  // Two people who sound alike are more common than a diarizer that splits one.
  if (shareAny(a.notes, b.notes)) return 'same-note';
  if (a.profiles > 0 && b.profiles > 0) return 'two-profiles';
  if (a.invitees && b.invitees && !shareAny(a.invitees, b.invitees)) return 'calendar';
  for (const [id, side] of a.splits ?? []) if ((b.splits?.get(id) ?? side) !== side) return 'split';
  return null;
}

/** The people on whom all calendars agree; null where none says anything. */
export function commonInvitees(parts: readonly ClusterState[]): ReadonlySet<string> | null {
  const [first, ...others] = parts.map(({ invitees }) => invitees).filter((invitees) => invitees !== null);
  return first ? new Set([...first].filter((email) => others.every((other) => other.has(email)))) : null;
}

export const mergeConstraints = (parts: readonly ClusterState[]): ClusterState => ({
  notes: new Set(parts.flatMap(({ notes }) => [...notes])),
  profiles: parts.reduce((sum, { profiles }) => sum + profiles, 0),
  invitees: commonInvitees(parts),
  splits: new Map(parts.flatMap(({ splits }) => [...(splits ?? [])])),
});

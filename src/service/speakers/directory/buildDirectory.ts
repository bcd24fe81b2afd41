import type { VoiceMember } from '../../../shared/bridge/speakerRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import type { DirectorySnapshot } from '../../storage/speakers/voiceDirectoryRecords.ts';
import { CONFIRM_SIMILARITY } from '../matching/speakerProfileMatch.ts';
import { type CardSources, type DirectoryCard, describeCluster, sortClusters } from './directoryCard.ts';
import { collectAnchors, collectVoices } from './directoryItems.ts';
import { comparable, type GroupingNeeds, groupVoices } from './groupVoices.ts';
import { inferOwnerNames, inferSelfEmails, type PreparedNote, prepareNote } from './preparedNotes.ts';
import { type DirectoryContext, namingContext, rankCandidates } from './rankCandidates.ts';

export interface BuiltDirectory extends CardSources {
  /** In the order in which they are shown. */
  clusters: DirectoryCard[];
  context: DirectoryContext;
  /** Of the voices' vectors; 0 without a voice. */
  dimension: number;
  /** For the next build, which reads only the notes that have changed. */
  prepared: ReadonlyMap<string, PreparedNote>;
}

interface DirectoryOptions extends GroupingNeeds {
  readTranscript(noteId: number): string | null;
  /** What the last build has prepared. */
  known?: BuiltDirectory['prepared'] | undefined;
  selfEmails?: Iterable<string>;
  /** "Never unasked" reads as the default here: the user confirms every card anyway. */
  confirmAt?: number;
}

/** Calendars often store the address as the name. */
const contactNames = (contacts: DirectorySnapshot['contacts']): Map<string, string> =>
  new Map(
    contacts.flatMap(({ email, display_name: name }) => {
      const address = normalizeEmail(email);
      return address && name && !name.includes('@') ? [[address, name]] : [];
    }),
  );

/** Reading a year of transcripts in one go would hold up a dictation for a second. */
async function prepareNotes(
  { notes }: DirectorySnapshot,
  { readTranscript, onYield }: DirectoryOptions,
  known: ReadonlyMap<string, PreparedNote>,
): Promise<Map<string, PreparedNote>> {
  const prepared = new Map<string, PreparedNote>();
  for (const row of notes) {
    const key = `${row.id}|${row.state}`;
    prepared.set(key, known.get(key) ?? prepareNote(row, readTranscript(row.id)));
    await onYield?.();
  }
  return prepared;
}

const membersOf =
  (noteById: ReadonlyMap<number, PreparedNote>): CardSources['memberOf'] =>
  ({ noteId, speakerId }): VoiceMember => {
    const note = noteById.get(noteId);
    const { talkSeconds = 0, clip = null } = note?.voices.get(speakerId) ?? {};
    return { noteId, speakerId, noteTitle: note?.title ?? '', date: note?.date ?? null, talkSeconds, clip };
  };

/** Groups the unnamed call voices of all meetings into people, and says who each may be. */
export async function buildDirectory(
  snapshot: DirectorySnapshot,
  options: DirectoryOptions,
): Promise<BuiltDirectory> {
  const prepared = await prepareNotes(snapshot, options, options.known ?? new Map());
  const notes = [...prepared.values()];
  const noteById = new Map(notes.map((note) => [note.id, note]));
  const selfEmails = inferSelfEmails(notes, options.selfEmails ?? []);
  const voices = collectVoices(snapshot, noteById, selfEmails);
  const dimension = voices[0]?.vector.length ?? 0;
  const memberOf = membersOf(noteById);
  const items = comparable(voices, collectAnchors(snapshot, dimension, snapshot.splitSides));
  const groups = await groupVoices(items, options);
  const context: DirectoryContext = {
    ...namingContext(snapshot, dimension),
    noteById,
    contacts: contactNames(snapshot.contacts),
    selfEmails,
    ownerNames: inferOwnerNames(notes),
    confirmAt: (options.confirmAt ?? 0) > 0 ? Number(options.confirmAt) : CONFIRM_SIMILARITY,
  };
  const sources = { items, memberOf };
  const clusters = sortClusters(groups.flatMap((group) => describeCluster(group, sources) ?? []));
  rankCandidates(clusters, context);
  return { ...sources, clusters, context, dimension, prepared };
}

import type { VoiceMember } from '../../../shared/bridge/speakerRecords.ts';
import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import type { DirectorySnapshot } from '../../storage/speakers/voiceDirectoryRecords.ts';
import { CONFIRM_SIMILARITY } from '../matching/speakerProfileMatch.ts';
import { type ClusterOptions, clusterItems } from './clusterItems.ts';
import { type CardSources, type DirectoryCard, describeCluster, sortClusters } from './directoryCard.ts';
import { collectAnchors, collectVoices, type VoiceItem } from './directoryItems.ts';
import { inferOwnerNames, inferSelfEmails, type PreparedNote, prepareNote } from './preparedNotes.ts';
import { type DirectoryContext, namingContext, rankCandidates } from './rankCandidates.ts';
import { speakerTurns } from './speakerTurns.ts';

export interface BuiltDirectory extends CardSources {
  /** In the order in which they are shown. */
  clusters: DirectoryCard[];
  context: DirectoryContext;
  /** Of the voices' vectors; 0 without a voice. */
  dimension: number;
}

export interface DirectoryOptions extends ClusterOptions {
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
async function mapWithPauses<Item, Result>(
  items: readonly Item[],
  make: (item: Item) => Result,
  { onYield }: ClusterOptions,
) {
  const results: Result[] = [];
  for (const item of items) {
    results.push(make(item));
    await onYield?.();
  }
  return results;
}

async function membersOf(
  notes: readonly PreparedNote[],
  voices: readonly VoiceItem[],
  options: ClusterOptions,
): Promise<CardSources['memberOf']> {
  const voiced = new Set(voices.map(({ noteId }) => noteId));
  const factsOf = ({ id, title, date, transcript }: PreparedNote) =>
    [id, { title, date, turns: speakerTurns(transcript) }] as const;
  const facts = new Map(
    await mapWithPauses(
      notes.filter(({ id }) => voiced.has(id)),
      factsOf,
      options,
    ),
  );
  return ({ noteId, speakerId }): VoiceMember => {
    const note = facts.get(noteId);
    const talk = note?.turns.get(speakerId) ?? { talkSeconds: 0, clip: null };
    return { noteId, speakerId, noteTitle: note?.title ?? '', date: note?.date ?? null, ...talk };
  };
}

/** Groups the unnamed call voices of all meetings into people, and says who each may be. */
export async function buildDirectory(
  snapshot: DirectorySnapshot,
  options: DirectoryOptions = {},
): Promise<BuiltDirectory> {
  const notes = await mapWithPauses(snapshot.notes, prepareNote, options);
  const noteById = new Map(notes.map((note) => [note.id, note]));
  const selfEmails = inferSelfEmails(notes, options.selfEmails ?? []);
  const voices = collectVoices(snapshot, noteById, selfEmails);
  const dimension = voices[0]?.vector.length ?? 0;
  const memberOf = await membersOf(notes, voices, options);
  // The result is kept for as long as the application runs, and needs none of the words.
  for (const note of notes) note.transcript = [];

  const items = [...voices, ...collectAnchors(snapshot, dimension, snapshot.splitSides)];
  const { groups, similarity } = await clusterItems(items, options);
  const context: DirectoryContext = {
    ...namingContext(snapshot, dimension),
    noteById,
    contacts: contactNames(snapshot.contacts),
    selfEmails,
    ownerNames: inferOwnerNames(notes),
    confirmAt: (options.confirmAt ?? 0) > 0 ? Number(options.confirmAt) : CONFIRM_SIMILARITY,
  };
  const sources = { items, similarity, memberOf };
  const clusters = sortClusters(groups.flatMap((group) => describeCluster(group, sources) ?? []));
  rankCandidates(clusters, context);
  return { ...sources, clusters, context, dimension };
}

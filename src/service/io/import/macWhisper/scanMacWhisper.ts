/*
 * Reads the library's rows, turns them into items with their audio located, and works out which of
 * them an import would take. A scan without detail stops at the figures from overview. With
 * detail, planImport gathers duplicates, earlier imports and the app's own recordings, and puts
 * each item to decide, which returns either a planned item or a skip. The preview and the plan
 * both come from those decisions, so they agree with each other.
 */
import { existsSync } from 'node:fs';
import type { MacWhisperScanResult, MacWhisperSkipReason } from '../../../../shared/bridge/importRecords.ts';
import { buildRecordings } from './buildRecordings.ts';
import { findDuplicates } from './findDuplicates.ts';
import { inferMicSpeakerId, type LibraryPaths, readLibraryRows } from './library.ts';
import { type LibraryItem, type PlannedItem, summaryOf } from './libraryItem.ts';
import { locateItemAudio } from './locateTracks.ts';
import {
  type EarlierImport,
  earlierImports,
  findOverlappingNote,
  listRecordings,
  type OwnNotesNeeds,
  type OwnRecording,
} from './ownNotes.ts';

/**
 * 7.5 hours of audio give an estimate of 15 minutes.
 */
const PROCESSING_MINUTES_PER_HOUR = 2;

export interface ScanNeeds extends OwnNotesNeeds {
  paths: LibraryPaths;
  readMicSpeakerId(): Promise<string>;
}

export interface Scan {
  preview: MacWhisperScanResult;
  /** The oldest first. */
  plan: PlannedItem[];
}

/**
 * What decide looks things up in. The earlier imports go by key, but dropped goes by object
 * identity, so it must hold the very items that are being decided.
 */
interface Known {
  earlier: ReadonlyMap<string, EarlierImport>;
  dropped: ReadonlySet<LibraryItem>;
  recordings: readonly OwnRecording[];
}

/**
 * planImport tells a skip from a planned item by the presence of reason, so a planned item must
 * not have a field of that name.
 */
interface Skip {
  reason: MacWhisperSkipReason;
  noteId?: number;
  covering?: ReturnType<typeof findOverlappingNote>;
}

/**
 * Goes by truthiness, so holds may return a length, an id or an object.
 */
const count = <Item>(items: readonly Item[], holds: (item: Item) => unknown): number =>
  items.filter(holds).length;
const hoursOf = (items: readonly LibraryItem[]): number =>
  items.reduce((sum, item) => sum + item.durationSeconds, 0) / 3600;
const tenths = (figure: number): number => Math.round(figure * 10) / 10;

/**
 * The first rule that fits wins. Earlier imports come first, so an item that was imported once and
 * is now a dropped duplicate is reported with its note and not as a duplicate.
 */
function decide(item: LibraryItem, { earlier, dropped, recordings }: Known): PlannedItem | Skip {
  const { startedAt, tracks, lineCount, audioProblems } = item;
  const imported = earlier.get(item.key);
  if (imported) {
    const { noteId, deleted, isWhole } = imported;
    if (deleted) return { reason: 'deleted-in-orvane', noteId };
    // A note without audio is resumed only if the library now has tracks for it and a start time
    // is known.
    if (isWhole || tracks.length === 0 || startedAt === null) return { reason: 'already-imported', noteId };
    return { ...item, startedAt, resumeNoteId: noteId };
  }
  if (dropped.has(item)) return { reason: 'duplicate' };
  if (startedAt === null) return { reason: 'no-recording-time' };
  // Transcript lines alone are enough for an import; an item is skipped here only when it has
  // neither lines nor tracks.
  if (tracks.length === 0 && lineCount === 0) {
    return {
      reason: audioProblems.some(({ reason }) => reason === 'unsafe-path') ? 'unsafe-path' : 'no-audio',
    };
  }
  // For a recording of 600 seconds, a note that covers 330 of them has a share of 0.55 and hides
  // it. One that covers 300 has exactly 0.5, and the item is planned.
  const covering = findOverlappingNote(item, recordings);
  return covering
    ? { reason: 'already-in-orvane', noteId: covering.noteId, covering }
    : { ...item, startedAt };
}

function overview(items: readonly LibraryItem[], micSpeakerKnown: boolean) {
  const meetings = items.filter(({ kind }) => kind === 'meeting');
  // A missing time becomes an empty array, which flat removes. The comparison is needed because
  // sort would otherwise order the numbers as text.
  const times = items
    .flatMap(({ startedAt, endedAt }) => [startedAt ?? [], endedAt ?? []].flat())
    .sort((one, other) => one - other);
  // Without any times both ends are null, and so is the range.
  const [from, to] = [times[0], times.at(-1)].map((time) =>
    time === undefined ? null : new Date(time).toISOString(),
  );
  return {
    installed: true,
    counts: {
      meetings: meetings.length,
      meetingsWithBothTracks: count(meetings, ({ tracks }) => tracks.length === 2),
      meetingsMissingAudio: count(meetings, ({ audioProblems }) => audioProblems.length),
      voiceMemos: count(items, ({ kind }) => kind === 'voiceMemo'),
      files: count(items, ({ kind }) => kind === 'file'),
    },
    range: from && to ? { from, to } : null,
    totalHours: tenths(hoursOf(items)),
    micSpeakerKnown,
  };
}

function planImport(
  items: readonly LibraryItem[],
  brief: ReturnType<typeof overview>,
  needs: OwnNotesNeeds,
): Scan {
  const groups = findDuplicates(items);
  const dropped = new Set(groups.flatMap((group) => group.dropped));
  // What the library holds as recordings of their own never hide one another, whichever was imported first.
  const distinct = new Set<unknown>(items.filter((item) => !dropped.has(item)).map(({ key }) => key));
  // Notes without an import key stay in, as undefined is not among the keys. So does a note made
  // from a copy that is now dropped, which can still cover the copy that is kept.
  const recordings = listRecordings(needs).filter(({ importKey }) => !distinct.has(importKey));
  const known = { earlier: earlierImports(needs), dropped, recordings };
  const decisions = items.map((item) => ({ summary: summaryOf(item), decision: decide(item, known) }));
  // Nothing here sorts: the plan keeps the order in which buildRecordings returned the items.
  const plan = decisions.flatMap(({ decision }) => ('reason' in decision ? [] : decision));
  const skips = decisions.flatMap(({ summary, decision }) =>
    'reason' in decision ? { summary, ...decision } : [],
  );
  // The counts can overlap. A dropped duplicate that was imported earlier adds to both duplicates
  // and alreadyImported, and resumable items are part of toImport.
  const preview: MacWhisperScanResult = {
    ...brief,
    counts: {
      ...brief.counts,
      duplicates: dropped.size,
      alreadyInOrvane: count(skips, ({ covering }) => covering),
      alreadyImported: count(skips, ({ reason }) => reason === 'already-imported'),
      resumable: count(plan, ({ resumeNoteId }) => resumeNoteId),
      toImport: plan.length,
      toImportMeetings: count(plan, ({ kind }) => kind === 'meeting'),
    },
    toImportHours: tenths(hoursOf(plan)),
    estimatedProcessingMinutes: Math.round(hoursOf(plan) * PROCESSING_MINUTES_PER_HOUR),
    duplicates: groups.map((group) => ({
      reason: group.reason,
      kept: summaryOf(group.kept),
      dropped: group.dropped.map(summaryOf),
    })),
    alreadyInOrvane: skips.flatMap(({ summary, covering }) => (covering ? { ...summary, ...covering } : [])),
    missingAudio: items.flatMap((item) =>
      item.audioProblems.length > 0 ? { ...summaryOf(item), problems: item.audioProblems } : [],
    ),
    skipped: skips.map(({ summary, reason, noteId }) => ({ ...summary, reason, ...(noteId && { noteId }) })),
  };
  return { preview, plan };
}

/** Works out what an import would do, and writes nothing. Without `detail` it only counts. Throws for a broken library. */
export async function scanMacWhisper(needs: ScanNeeds, { detail }: { detail: boolean }): Promise<Scan> {
  const { paths } = needs;
  if (!existsSync(paths.db)) return { preview: { installed: false }, plan: [] };
  const rows = readLibraryRows(paths);
  // Null means that the microphone's speaker is unknown, which the preview reports as
  // micSpeakerKnown.
  const micSpeakerId = inferMicSpeakerId(rows, await needs.readMicSpeakerId());
  const items = buildRecordings(rows, micSpeakerId).map((recording) => locateItemAudio(recording, paths));
  const brief = overview(items, micSpeakerId !== null);
  // An empty plan without detail says nothing of what is left to import, since neither duplicates
  // nor existing notes were looked at.
  return detail ? planImport(items, brief, needs) : { preview: brief, plan: [] };
}

/*
 * Turns the planned recordings of a library into notes, one item at a time. importMacWhisper
 * scans, reports progress and counts the results; for each item importItem stages the audio, and
 * saveNote then creates the note and hands the staged files to the archive. The signal is checked
 * before each item and again after staging, so a cancel seen by then stops the item before its
 * note is written. All items use the same staging folder, which is cleared before and after each,
 * so they must not run side by side.
 */
import { rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../../shared/attempt.ts';
import type { CalendarEvent } from '../../../../shared/bridge/calendarRecords.ts';
import type {
  MacWhisperImportProgress,
  MacWhisperImportResult,
} from '../../../../shared/bridge/importRecords.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { isDiskFull } from '../../../core/files/isDiskFull.ts';
import type { MeetingAudioArchive, StagedSession } from '../../../meetings/archive/meetingAudioArchive.ts';
import type { DatabaseManager } from '../../../storage/databaseManager.ts';
import type { NoteEffects } from '../../../storage/notes/noteEffects.ts';
import { readLines } from './library.ts';
import { type PlannedItem, summaryOf } from './libraryItem.ts';
import { libraryNote, type NoteFacts } from './libraryNote.ts';
import { buildTranscriptSegments } from './libraryTranscript.ts';
import { type ScanNeeds, scanMacWhisper } from './scanMacWhisper.ts';
import { stageAudio } from './stageAudio.ts';

/** Inside the archive's own folder, so that it takes the files by renaming them. */
const STAGING_DIR = '.macwhisper-import';
const DAY_MS = 86_400_000;

export interface ImportNeeds extends ScanNeeds, Pick<NoteFacts, 'fallbackTitle'> {
  database: DatabaseManager;
  archive: MeetingAudioArchive;
  effects: Pick<NoteEffects, 'noteAdded'>;
  enqueueReprocess(noteId: number): void;
}

interface ImportRun extends ImportNeeds {
  signal: AbortSignal;
  onProgress(progress: MacWhisperImportProgress): void;
}

type ItemRun = ImportRun & Pick<NoteFacts, 'events'> & { stagingDir: string };

export const importNotRun = (reason: 'not-installed' | 'failed'): MacWhisperImportResult => ({
  success: false,
  reason,
  imported: 0,
  skipped: [],
  failed: [],
});

/**
 * The range starts a day before the first planned item, so the plan has to be in order of start,
 * and it ends a day after the latest end. When the calendar cannot be read, the import goes on
 * without events.
 */
function eventsAround(plan: readonly PlannedItem[], { database }: ImportRun): CalendarEvent[] {
  const start = (plan[0]?.startedAt ?? 0) - DAY_MS;
  const end = plan.reduce((last, { endedAt }) => Math.max(last, endedAt ?? 0), 0) + DAY_MS;
  return attempt(() => database.calendars.getCalendarEventsInRange({ start, end }), []);
}

/**
 * An error from the queue is swallowed here. If it got through, saveNote would remove a note whose
 * audio is already in place.
 */
function adoptAudio(
  noteId: number,
  staged: StagedSession,
  { archive, stagingDir, enqueueReprocess }: ItemRun,
): void {
  archive.adoptStagedSession(noteId, stagingDir, staged);
  // The next start queues every note whose pass never ran.
  attempt(() => enqueueReprocess(noteId), undefined);
}

/** Never waits, so no cancel comes between a note and its audio. False when the note has been made since the scan. */
function saveNote(item: PlannedItem, staged: StagedSession | null, run: ItemRun): boolean {
  const { database, archive, effects, paths } = run;
  // The audio is what matters: the pass writes a transcript anyway.
  const segments = attempt(() => buildTranscriptSegments(readLines(paths, item.session), item), []);
  const { created, note } = database.importedNotes.createImportedNote(
    libraryNote(item, { ...run, segments }),
  );
  // Nothing was created, so the staged files are not adopted and importItem clears them away.
  if (!created || !note) return false;
  try {
    if (staged) adoptAudio(note.id, staged, run);
  } catch (failure) {
    // Both steps of the undo swallow their own errors, so the first failure is the one that
    // reaches importMacWhisper and is classified there.
    attempt(() => rmSync(archive.noteDir(note.id), { recursive: true }), undefined);
    attempt(() => database.deletedNotes.discardImportedNote(note.id), false);
    throw failure;
  }
  // Announced only once the audio is in place, so a note that had to be undone was never
  // announced.
  effects.noteAdded(note);
  return true;
}

async function importItem(item: PlannedItem, run: ItemRun): Promise<boolean> {
  const { signal, stagingDir, database } = run;
  const clear = () => rm(stagingDir, { recursive: true, force: true });
  try {
    // Files left by a run that ended abruptly would otherwise lie beside this item's.
    await clear();
    const staged = item.tracks.length > 0 ? await stageAudio(item, stagingDir, signal) : null;
    signal.throwIfAborted();
    const { resumeNoteId } = item;
    // A note that an earlier run left without audio gets just its audio, with no second note and
    // no noteAdded. If that note is gone by now, the item takes the way of a new one.
    if (!resumeNoteId || !staged || !database.notes.getNote(resumeNoteId)) return saveNote(item, staged, run);
    adoptAudio(resumeNoteId, staged, run);
    return true;
  } finally {
    await clear().catch(() => undefined);
  }
}

/** One item after the other. One that fails leaves nothing and stops no other; the next run finishes a stopped one. */
export async function importMacWhisper(run: ImportRun): Promise<MacWhisperImportResult> {
  const { signal, archive } = run;
  const result: MacWhisperImportResult = {
    success: true,
    cancelled: false,
    total: 0,
    imported: 0,
    skipped: [],
    failed: [],
    calendar: null,
  };
  let done = 0;
  const tell = (phase: MacWhisperImportProgress['phase'], more: Partial<MacWhisperImportProgress> = {}) => {
    const { total, imported, skipped, failed } = result;
    run.onProgress({ phase, total, done, imported, skipped: skipped.length, failed: failed.length, ...more });
  };

  tell('scanning');
  const { preview, plan } = await scanMacWhisper(run, { detail: true });
  if (!preview.counts) return importNotRun('not-installed');
  Object.assign(result, { total: plan.length, skipped: preview.skipped });
  tell('scanned', { preview: { counts: preview.counts } });
  const itemRun = { ...run, events: eventsAround(plan, run), stagingDir: join(archive.root, STAGING_DIR) };
  for (const item of plan) {
    const current = summaryOf(item);
    try {
      // Thrown inside the try, so a cancel between two items takes the same way out as one during
      // staging.
      signal.throwIfAborted();
      tell('importing', { current });
      if (await importItem(item, itemRun)) result.imported++;
      else result.skipped.push({ ...current, reason: 'already-imported' });
    } catch (failure) {
      // After a cancel, whatever was thrown counts as the cancel and not as a failed item, and
      // `done` stays as it was.
      result.cancelled = signal.aborted;
      if (result.cancelled) break;
      const error = messageOf(failure).slice(0, 300);
      result.failed.push({ ...current, reason: isDiskFull(failure) ? 'disk-full' : 'failed', error });
    }
    done++;
  }
  tell(result.cancelled ? 'cancelled' : 'done', { result });
  return result;
}

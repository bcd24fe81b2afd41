/*
 * Drives the mirror through its channels, over a database and a directory on disk, and checks
 * which files come out. `start` joins mirror, channels and notes on one hub and fills the
 * variables beside it, so a second call within a test acts as a restart over the same database and
 * files. Tests change notes through `call` or the database, then compare what `files` lists, which
 * opens the mirror again and waits for the noted changes. Where the mirror must follow by itself,
 * a test polls instead.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Translate } from '../../../shared/translate.ts';
import type { Shell } from '../../../shell/index.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { DatabaseManager } from '../databaseManager.ts';
import { createNotes } from '../notes/createNotes.ts';
import { idleNeighbours } from '../testing/idleNeighbours.ts';
import { storageTestBed } from '../testing/storageTestBed.ts';
import { MarkdownMirror } from './markdownMirror.ts';
import { registerMirrorChannels } from './mirrorChannels.ts';

const bed = storageTestBed();
let base: string;
let call: ReturnType<typeof fakeHub>['call'];
let shown: string[];
let picked: string[] | null;
/**
 * Read at each writing of a transcript, so a test may set it after `start`. Nothing resets it
 * between tests: whoever sets it puts null back.
 */
let soundBegins: number | null = null;
let effects: ReturnType<typeof createNotes>['effects'];

/**
 * Keys come back as they are, so a file shows `transcript.speaker.you` itself. Only the name of a
 * kept copy needs its value, as tests look for that file.
 */
const words: Translate = (key, values) =>
  key === 'notes.trash.changedElsewhere' ? `${values?.name} (changed elsewhere)` : key;

/** Everything as at a start of the application. */
function start(): void {
  // The new mirror has no folder and notes no change of its own accord until it is enabled. The
  // database is taken from `bed` here, so a test that replaces it has to do so before.
  const { hub, ...fake } = fakeHub();
  call = fake.call;
  const { database, userData, logger } = bed;
  const mirror = new MarkdownMirror({
    ...{ database, userData, translate: words, logger },
    originOf: () => soundBegins,
  });
  // `push` answers the new length, which is at least 1, so showing a path succeeds each time.
  const show = async (path: string) => shown.push(path) > 0;
  const dialogs = { open: async () => picked } as Partial<Shell['dialogs']> as Shell['dialogs'];
  registerMirrorChannels(hub, { mirror, shell: { dialogs, openPath: show, revealPath: show }, logger });
  const neighbours = { ...idleNeighbours, files: mirror };
  ({ effects } = createNotes({ userData, database, neighbours, hub, logger }));
}
/**
 * With `skipRebuild` only the changes noted so far are written, not every note. Without a path it
 * is the default one, which equals `base`.
 */
const enable = (path?: string) => call('noteFilesSetEnabled', true, path, { skipRebuild: true });

/** All files, once they have followed the notes. */
async function files(path = base): Promise<string[]> {
  await nextTurn();
  // Opening ends the run before it and tries again what failed there. It resolves once the queue
  // has been through the changes, so the listing below needs no poll.
  await enable(path);
  const entries = readdirSync(path, { recursive: true, withFileTypes: true });
  // A link does not count as a directory here, even if it leads to one, so it stays in the list
  // under its own name.
  return entries
    .filter((entry) => !entry.isDirectory())
    .map(({ parentPath, name }) => join(parentPath, name).slice(path.length + 1))
    .sort();
}
const read = (file: string) => readFileSync(join(base, file), 'utf8');
function write(file: string, text: string): void {
  mkdirSync(dirname(join(base, file)), { recursive: true });
  writeFileSync(join(base, file), text);
}
const save = (title: string, folderId: number | null = null) =>
  (call('saveNote', title, 'Text', 'personal', null, null, folderId) as { note: NoteItem }).note.id;
const createFolder = (name: string) => (call('createFolder', name) as { folder: { id: number } }).folder.id;
const transcript = JSON.stringify([{ text: 'Hello', speaker: 'you', timestamp: 0 }]);

beforeEach(async () => {
  base = join(bed.userData, 'notes');
  shown = [];
  picked = null;
  // `base` and the mirror's default path both come from `bed.userData`. Enabling comes before the
  // first note, since the triggers note only what happens while they exist.
  start();
  await enable();
});

test('files follow a note through new titles, folders, deletion and restore', async () => {
  const work = createFolder('Work');
  const id = save('Q3: Plan', work);
  // Polled rather than listed with `files`, which would open the mirror itself and hide that a
  // saved note is followed without it.
  await expect.poll(() => read(`Work/${id}-q3--plan.md`)).toContain('Text');
  call('updateNote', id, { transcript });
  expect(await files()).toEqual([`Work/${id}-q3--plan-transcript.md`, `Work/${id}-q3--plan.md`]);
  expect(read(`Work/${id}-q3--plan.md`)).toMatch(/^---\nid: 1\ntitle: "Q3: Plan"\n.*\n---\n\nText$/s);
  expect(read(`Work/${id}-q3--plan-transcript.md`)).toContain(
    '**transcript.speaker.you** `00:00:00`\nHello\n',
  );

  // What another editor saved, or the user moved, is still the note's own.
  write(`Work/${id}-q3--plan.md`, `\uFEFF${read(`Work/${id}-q3--plan.md`).replaceAll('\n', '\r\n')}`);
  mkdirSync(join(base, 'Elsewhere'));
  renameSync(join(base, `Work/${id}-q3--plan-transcript.md`), join(base, `Elsewhere/${id}-x-transcript.md`));
  // The byte order mark and the `\r\n` line ends are taken out before a print is made, so the file
  // still counts as written by the mirror and no copy is kept beside it.
  call('updateNote', id, { title: 'New', folder_id: null });
  expect(await files()).toEqual([`Personal/${id}-new-transcript.md`, `Personal/${id}-new.md`]);

  // An emptied transcript leaves its file.
  call('updateNote', id, { transcript: '[]', folder_id: work });
  // For `[]` there is no transcript text to write, so only the note's file moves to Work and the
  // old transcript stays behind in Personal.
  expect(await files()).toEqual([`Personal/${id}-new-transcript.md`, `Work/${id}-new.md`]);
  // The note itself is not touched. The trigger on folders notes each note of a folder whose name
  // changes.
  call('renameFolder', work, 'Play');
  expect(await files()).toContain(`Play/${id}-new.md`);
  call('deleteFolder', work);
  expect(await files()).toEqual([]);
  // The name is no longer in use and its last file is gone, so the directory goes too.
  expect(readdirSync(base)).not.toContain('Play');
  bed.database.deletedNotes.restoreNote(id);
  expect(await files()).toEqual([`Play/${id}-new.md`]);
});

test('the file of a note without a name is found by its first words', async () => {
  const id = save('Untitled Note');
  expect(await files()).toEqual([`Personal/${id}-text.md`]);
  // Only the first line counts, without its markup: `# Tent and *stove*` gives `tent-and-stove`.
  call('updateNote', id, { content: '# Tent and *stove*\nTwo mats' });
  expect(await files()).toEqual([`Personal/${id}-tent-and-stove.md`]);
});

test('what another program has written into a file stays beside the next one', async () => {
  const id = save('Recipe');
  const [file = ''] = await files();
  const changed = `${read(file)}\n\nMore salt\n`;
  write(file, changed);
  // The file now matches neither the last print nor the one before, so the mirror has to keep it
  // under another name before it writes Soup.
  call('updateNote', id, { content: 'Soup' });
  const kept = 'Personal/recipe (changed elsewhere)';
  expect(await files()).toEqual([file, `${kept}.md`]);
  expect([read(file), read(`${kept}.md`)]).toEqual([expect.stringMatching(/Soup$/), changed]);

  // An earlier version knew nothing of what it wrote
  start();
  // Must come before enabling: `prepare` then finds no table and lists every note as changed, and
  // `isAsWritten` can answer only null for the file.
  bed.database.db?.exec('DROP TABLE note_file_prints');
  write(file, changed);
  await enable();
  // The first copy keeps its name, so the second takes ` 2`. It is listed first because a space
  // sorts before a dot.
  expect(await files()).toEqual([file, `${kept} 2.md`, `${kept}.md`]);
  write(file, `${read(file)}, and bread`);
  bed.database.deletedNotes.deleteNotes([id]);
  // Deleting a note spares foreign words as well: its own file goes, but the text with the bread
  // stays as the third copy.
  expect(await files()).toEqual([`${kept} 2.md`, `${kept} 3.md`, `${kept}.md`]);
});

test("the user's own files stay, whatever they are called", async () => {
  const folderId = createFolder('Work');
  const id = save('Intro', folderId);
  // Each is a near miss of a file of note 1: a name with its number but no `id` line, an `id` of
  // 10, a number without a slug or with a leading zero, a transcript in the user's own words or
  // with another ending.
  const own = {
    [`Work/${id}-05-01.md`]: '---\ntags: daily\n---\n',
    [`Work/${id}-intro-transcript.md`]: '# Intro\n\nMy own words',
    [`Work/${id}-talk-transcript.txt`]: 'Intro',
    [`Work/${id}-intro-2.md`]: `---\nid: ${id}0\n---\n`,
    [`Work/${id}.md`]: `---\nid: ${id}\n---\n`,
    [`Work/0${id}-intro.md`]: `---\nid: ${id}\n---\n`,
    'Work/plan.md': '',
  };
  for (const [file, text] of Object.entries(own)) write(file, text);
  call('updateNote', id, { title: '05-01', transcript });
  // The user holds `1-05-01.md`, so the note moves on to `1-05-01-2.md`, and its transcript takes
  // the same `-2` although its plain name is free.
  expect(await files()).toEqual(
    [...Object.keys(own), `Work/${id}-05-01-2.md`, `Work/${id}-05-01-2-transcript.md`].sort(),
  );
  call('deleteFolder', folderId);
  expect(await files()).toEqual(Object.keys(own).sort());
  expect(Object.fromEntries(Object.keys(own).map((file) => [file, read(file)]))).toEqual(own);
});

test('after an erase new notes get the old numbers, and take neither the names nor the place of the old files', async () => {
  // Two notes with the same number differ only by their time of creation, and those made within
  // one test could be too close to tell apart.
  const age = (time: string) => bed.database.db?.exec(`UPDATE notes SET created_at = '${time}'`);
  const old = save('Plan');
  call('updateNote', old, { transcript });
  await files();
  age('2020-01-02 03:04:05');
  const oldFiles = ['Personal/1-plan-transcript.md', 'Personal/1-plan.md'];
  // These files were written with the earlier time. They are still found as the note's because the
  // update trigger notes the old `created_at`.
  expect(await files()).toEqual(oldFiles);
  const texts = oldFiles.map(read);

  bed.database.cleanup();
  // The new database has to be in `bed` before `start`, which hands it to the mirror.
  bed.database = new DatabaseManager(bed);
  start();
  const id = save('Plan');
  call('updateNote', id, { transcript });
  // Without `skipRebuild` this goes through `rebuild`, which lists every live note as changed,
  // whenever it was saved.
  await call('noteFilesSetEnabled', true);
  const newFiles = ['Personal/1-plan-2-transcript.md', 'Personal/1-plan-2.md'];
  expect([id, await files()]).toEqual([old, [...newFiles, ...oldFiles]]);
  await call('showNoteFile', id);
  expect(shown).toEqual([join(base, 'Personal/1-plan-2.md')]);
  call('updateNote', id, { title: 'New' });
  expect(await files()).toEqual(['Personal/1-new-transcript.md', 'Personal/1-new.md', ...oldFiles]);
  bed.database.deletedNotes.deleteNotes([id]);
  bed.database.deletedNotes.purgeDeletedNotes();
  // With its row purged, a note can be matched to files only by the number and the times that the
  // triggers noted. The old files share the number but not the time.
  expect(await files()).toEqual(oldFiles);
  expect(oldFiles.map(read)).toEqual(texts);
});

test('nothing is written through a link that took the place of a directory', async () => {
  const outside = join(bed.userData, 'outside');
  mkdirSync(outside);
  await files();
  // No note has been saved yet, so the directory may not exist; `force` lets that pass.
  rmSync(join(base, 'Personal'), { recursive: true, force: true });
  symlinkSync(outside, join(base, 'Personal'));
  const id = save('a');
  // The one entry is the link itself. A note that cannot be written is logged and skipped, so
  // enabling still resolves.
  expect(await files()).toEqual(['Personal']);
  expect(readdirSync(outside)).toEqual([]);
  // It is tried again at the next start.
  rmSync(join(base, 'Personal'));
  // Only notes that were written are settled. The failed one is still noted in the database, where
  // the new mirror finds it.
  start();
  expect(await files()).toEqual([`Personal/${id}-a.md`]);
});

test('a folder that was not there at the start gets its files with the next change after it is back', async () => {
  const stick = join(bed.userData, 'stick');
  const path = join(stick, 'notes');
  // A plain file in the place of the parent directory makes opening fail, as nothing can be
  // created below it.
  writeFileSync(stick, '');
  // The other path is opened in the same turn, which ends the run on `base` before it writes this
  // note. Its change thus stays for the stick.
  save('While it was away');
  expect([((await enable(path)) as IpcResult).success, await call('noteFilesFindMissing')]).toEqual([
    false,
    path,
  ]);
  rmSync(stick);
  mkdirSync(stick);
  // While the folder is missing, following a note opens it again, and that writes the earlier note
  // too.
  save('Once it is back');
  await expect
    .poll(() => readdirSync(stick, { recursive: true }).filter((name) => /\.md$/.test(String(name))))
    .toHaveLength(2);
  expect(await call('noteFilesFindMissing')).toBeNull();
});

test('a rebuild writes every live note, and leaves right files as they are', async () => {
  call('noteFilesSetEnabled', false);
  // With the triggers dropped, neither note is recorded. Only a rebuild can find them.
  const [first, second] = [save('a'), save('b')];
  await nextTurn();
  expect(readdirSync(base)).toEqual([]);
  for (const member of ['noteFilesRebuild', 'noteFilesSetPath']) {
    expect(await call(member)).toEqual({ success: false, error: 'Note files not enabled' });
  }
  expect(await call('noteFilesSetEnabled', true)).toEqual({ success: true });
  const paths = [`Personal/${first}-a.md`, `Personal/${second}-b.md`] as const;
  expect(await files()).toEqual(paths);

  // The inode number tells whether the file was replaced by a new one, which equal text would not
  // show.
  const written = statSync(join(base, paths[0])).ino;
  write(paths[1], `---\nid: ${second}\nchanged`);
  expect(await call('noteFilesRebuild')).toEqual({ success: true });
  expect(read(paths[1])).toMatch(/Text$/);
  expect(statSync(join(base, paths[0])).ino).toBe(written);

  const vault = join(bed.userData, 'vault');
  expect(await call('noteFilesSetPath', vault)).toEqual({ success: true });
  expect(await files(vault)).toEqual(paths);
  expect(read(paths[0])).toMatch(/Text$/);
  // A path that is a file, a relative path and a value that is no text.
  for (const path of [join(vault, paths[0]), relative('.', join(vault, 'more')), 5]) {
    expect(await call('noteFilesSetPath', path)).toMatchObject({ success: false });
  }
  // `open` stores the path before it tries it, so the mirror still points at the last refused one,
  // and a rebuild without a path fails as well.
  expect(await call('noteFilesRebuild')).toMatchObject({ success: false });
});

test('a folder that takes no file is refused', async () => {
  save('a');
  await files();
  const full = join(bed.userData, 'full');
  mkdirSync(full);
  writeFileSync(join(full, 'Personal'), '');
  // The folder itself opens, but the file named Personal blocks the note's directory. One note was
  // due and none written, so `rebuild` answers false, without an error text.
  expect(await call('noteFilesSetPath', full)).toEqual({ success: false });
  expect(await call('noteFilesSetEnabled', true, base)).toEqual({ success: true });
});

test('windows show a note and its folder in the file manager, also when no files are written any more', async () => {
  // The slash keeps the folder's name from being a directory name, so a digest stands in for it.
  // Both lookups still have to find it.
  const id = save('a', createFolder('a/b'));
  const [path] = await files();
  call('noteFilesSetEnabled', false);
  expect(await call('showNoteFile', id)).toEqual({ success: true });
  expect(await call('showFolderInExplorer', 'a/b')).toEqual({ success: true });
  expect(shown).toEqual([join(base, path ?? ''), dirname(join(base, path ?? ''))]);
  // Two dots must not lead above `base`. The empty name stands for Personal, which has no
  // directory here, as the only note is filed elsewhere.
  for (const missing of ['..', '', 'c']) {
    expect((await call('showFolderInExplorer', missing)) as IpcResult).toEqual({ success: false });
  }
  expect(await call('showNoteFile', 99)).toEqual({ success: false });
  expect(await call('noteFilesPickFolder')).toEqual({ canceled: true });
  picked = ['/vault'];
  expect(await call('noteFilesPickFolder')).toEqual({ canceled: false, path: '/vault' });
  expect(call('noteFilesGetDefaultPath')).toBe(base);
});

test('a link under the name of an unfinished file leads nothing out of the folder', async () => {
  const id = save('Plans');
  const outside = join(bed.userData, 'outside.txt');
  writeFileSync(outside, 'untouched');
  mkdirSync(join(base, 'Personal'), { recursive: true });
  // Placed in the same turn as the save, so the link is there before the mirror first writes the
  // note under this name.
  symlinkSync(outside, join(base, 'Personal', `.${id}-plans.md.orvane`));
  call('updateNote', id, { content: 'More' });
  expect(await files()).toEqual([`Personal/${id}-plans.md`]);
  expect(readFileSync(outside, 'utf8')).toBe('untouched');
});

test('the file of a transcript counts from the beginning of its sound, as soon as that is there', async () => {
  const start = 1_800_000_000_000;
  const { id } = bed.database.notes.saveNote('Call', '').note;
  await enable();
  const spoken = JSON.stringify([{ text: 'Hello', source: 'system', timestamp: start + 7000 }]);
  call('updateNote', id, { transcript: spoken });
  const transcript = () => read(`Personal/${id}-call-transcript.md`);
  await files();
  // No beginning is known yet, so the first words count as zero.
  expect(transcript()).toContain('`00:00:00`');
  soundBegins = start;
  onTestFinished(() => {
    soundBegins = null;
  });
  // The beginning is not part of the note's text, so the file waits for this call. The words came
  // 7000 ms after `start`, hence `00:00:07`.
  effects.soundKept(id);
  await expect.poll(transcript).toContain('`00:00:07`');
});

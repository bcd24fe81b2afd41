import { constants } from 'node:fs';
import { lstat, mkdir, open, readFile, rename, unlink } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { withoutMentionLinks } from '../../../shared/notes/mentionMarkdown.ts';
import type { Translate } from '../../../shared/translate.ts';
import { writeNewFile } from '../../core/files/replaceFile.ts';
import { directoryNameOf } from './directoryName.ts';
import { type FilePrints, plainText } from './filePrints.ts';
import {
  type FiledNote,
  type FileKind,
  fileKindOf,
  HEAD_BYTES,
  NOTE_ENDING,
  TRANSCRIPT_ENDING,
  unfinishedName,
} from './ownFiles.ts';

/** A file whose name begins with a note's id. It may be the user's own all the same. */
export interface NumberedFile {
  directory: string;
  name: string;
}

/** What shall stand on the disk for a note. */
export interface NoteTexts {
  folderName: string;
  slug: string;
  note: string;
  /** Null leaves the file of an earlier transcript. */
  transcript: string | null;
}

interface FileText {
  ending: string;
  text: string;
}

interface WantedFile {
  path: string;
  /** Where it stands until it is whole. */
  unfinished: string;
  text: string;
}

export interface FilesNeeds {
  prints: FilePrints;
  translate: Translate;
}

/** A link leads elsewhere, and a pipe would never answer. */
const PLAIN_FILE = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

async function headOf(path: string): Promise<string> {
  const file = await open(path, PLAIN_FILE);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(HEAD_BYTES), 0, HEAD_BYTES, 0);
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await file.close();
  }
}

/** Null for a file of the user's own, as what cannot be read must be taken for. */
export async function readFiled(
  path: string,
  note: FiledNote,
): Promise<{ kind: FileKind; head: string } | null> {
  const head = await headOf(path).catch(() => null);
  const kind = head === null ? null : fileKindOf(basename(path), head, note);
  return head === null || kind === null ? null : { kind, head };
}

/** A link would lead out of the folder that the user chose. */
export async function makeDirectory(root: string, folderName: string): Promise<void> {
  const path = join(root, directoryNameOf(folderName));
  const found = await lstat(path).catch(() => mkdir(path));
  if (found && !found.isDirectory()) throw new Error('Markdown mirror folder is not a regular directory');
}

/** Behind the facts that stand in front. Earlier versions wrote mentions as links. */
const bodyOf = (text: string): string => withoutMentionLinks(text.replace(/^---\n.*?\n---\n/s, '').trim());

/** One file that another program holds does not keep the others. */
async function removeAll(paths: readonly string[]): Promise<void> {
  const removals = await Promise.allSettled(paths.map((path) => unlink(path)));
  const failures = removals.flatMap((removal) => (removal.status === 'rejected' ? [removal.reason] : []));
  if (failures.length > 0) throw new AggregateError(failures, failures.join('; '));
}

/**
 * A kill between any two steps leaves only what the next call mends. Files that are right already are left alone, so
 * that programs which copy them elsewhere have nothing to do.
 */
async function replaceFiles(old: ReadonlyMap<string, string>, wanted: readonly WantedFile[]): Promise<void> {
  const changed = wanted.filter(({ path, text }) => old.get(path) !== text);
  const unfinished = changed.map((file) => file.unfinished);
  const staying = new Set([...unfinished, ...wanted.map(({ path }) => path)]);
  try {
    for (const file of changed) await writeNewFile(file.unfinished, file.text);
    try {
      // Before the rename: a disk that ignores letter case may take the old file for the new one.
      await removeAll([...old.keys()].filter((path) => !staying.has(path)));
    } finally {
      for (const file of changed) await rename(file.unfinished, file.path);
    }
  } catch (error) {
    await removeAll(unfinished).catch(() => undefined);
    throw error;
  }
}

/** The files of some notes, as they stood when they were listed. */
export class NoteFilesOnDisk {
  readonly #root: string;
  readonly #directories: Set<string>;
  readonly #files: ReadonlyMap<number, readonly NumberedFile[]>;
  readonly #needs: FilesNeeds;

  constructor(
    root: string,
    directories: Iterable<string>,
    files: ReadonlyMap<number, readonly NumberedFile[]>,
    needs: FilesNeeds,
  ) {
    this.#needs = needs;
    this.#root = root;
    this.#directories = new Set(directories);
    this.#files = files;
  }

  async write(filed: FiledNote, { folderName, slug, note, transcript }: NoteTexts): Promise<void> {
    const directory = directoryNameOf(folderName);
    if (!this.#directories.has(directory)) await makeDirectory(this.#root, folderName);
    this.#directories.add(directory);

    const { own, others } = await this.#separate(filed, transcript === null);
    const taken = new Set(
      others.filter((file) => file.directory === directory).map(({ name }) => name.toLowerCase()),
    );
    const files: FileText[] = [
      { ending: NOTE_ENDING, text: note },
      ...(transcript === null ? [] : [{ ending: TRANSCRIPT_ENDING, text: transcript }]),
    ];
    let stem = `${filed.id}-${slug}`;
    for (let number = 2; files.some(({ ending }) => taken.has(stem + ending)); number++) {
      stem = `${filed.id}-${slug}-${number}`;
    }
    const wanted = files.map(({ ending, text }) => ({
      text,
      unfinished: join(this.#root, directory, unfinishedName(stem + ending)),
      path: join(this.#root, directory, stem + ending),
    }));
    await this.#keepChanged(filed, own, files);
    for (const { ending, text } of files) this.#needs.prints.note(this.#keyOf(filed, ending), text);
    await replaceFiles(own, wanted);
  }

  async delete(filed: FiledNote): Promise<void> {
    const { own } = await this.#separate(filed);
    await this.#keepChanged(filed, own, []);
    await replaceFiles(own, []);
    for (const ending of [NOTE_ENDING, TRANSCRIPT_ENDING])
      this.#needs.prints.forget(this.#keyOf(filed, ending));
  }

  /** The user may have moved or renamed it. */
  #keyOf({ id }: FiledNote, ending: string): string {
    return join(this.#root, `${id}${ending}`);
  }

  /** What another program has written into a file is nowhere else, so that gets a name which is never replaced. */
  async #keepChanged(filed: FiledNote, own: Map<string, string>, next: readonly FileText[]): Promise<void> {
    for (const path of [...own.keys()]) {
      if (basename(path).startsWith('.')) continue;
      const text = plainText(await readFile(path, 'utf8'));
      const ending = text.startsWith('---\n') ? NOTE_ENDING : TRANSCRIPT_ENDING;
      const after = next.find((file) => file.ending === ending)?.text;
      const isAsWritten = this.#needs.prints.isAsWritten(this.#keyOf(filed, ending), text);
      // Nothing is known of a file that an earlier version wrote
      if (isAsWritten ?? (after === undefined || after.includes(bodyOf(text)))) continue;
      if (text === after) continue;
      await rename(path, await this.#freeNameFor(path));
      own.delete(path);
    }
  }

  /** Without the note's number, by which its own files are known. */
  async #freeNameFor(path: string): Promise<string> {
    const name = basename(path, extname(path)).replace(/^\d+-/, '');
    const kept = this.#needs.translate('notes.trash.changedElsewhere', { name });
    for (let number = 1; ; number++) {
      const free = join(dirname(path), `${kept}${number > 1 ? ` ${number}` : ''}${extname(path)}`);
      if (!(await lstat(free).catch(() => null))) return free;
    }
  }

  /** The note's own files with their beginnings, and those that shall stay as they are. */
  async #separate(filed: FiledNote, keepsTranscript = false) {
    const found = await Promise.all(
      (this.#files.get(filed.id) ?? []).map(async (file) => {
        const path = join(this.#root, file.directory, file.name);
        return { file, path, ...(await readFiled(path, filed)) };
      }),
    );
    const pathsOf = (kind: FileKind) => found.filter((one) => one.kind === kind).map(({ path }) => path);
    const notes = new Set(pathsOf('note'));
    // A transcript does not say whose it is; beside those of a namesake, only the note next to it does.
    const isOwnTranscript = (path: string) =>
      pathsOf('namesake').length === 0 || notes.has(path.replace(/-transcript\.\w+$/, NOTE_ENDING));

    const own = new Map<string, string>();
    const others: NumberedFile[] = [];
    for (const { file, path, kind, head } of found) {
      const isOwn = kind === 'transcript' ? !keepsTranscript && isOwnTranscript(path) : kind !== 'namesake';
      if (head !== undefined && isOwn) own.set(path, head);
      else others.push(file);
    }
    return { own, others };
  }
}

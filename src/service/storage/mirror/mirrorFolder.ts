import { lstat, mkdir, readdir, realpath, rmdir } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { directoryNameOf } from './directoryName.ts';
import {
  type FilesNeeds,
  makeDirectory,
  NoteFilesOnDisk,
  type NumberedFile,
  readFiled,
} from './noteFilesOnDisk.ts';
import { type FiledNote, noteIdIn } from './ownFiles.ts';

/** Holds a directory for each folder of notes, and whatever else the user keeps there. */
export class MirrorFolder {
  /** As the user chose it. */
  readonly #path: string;
  /** Without links. */
  readonly #root: string;
  readonly #needs: FilesNeeds;

  private constructor(path: string, root: string, needs: FilesNeeds) {
    this.#path = path;
    this.#root = root;
    this.#needs = needs;
  }

  static async open(path: string, needs: FilesNeeds): Promise<MirrorFolder> {
    // It would lie wherever this process was started.
    if (!isAbsolute(path)) throw new Error('The folder for note files must be a whole path');
    await mkdir(path, { recursive: true });
    return new MirrorFolder(path, await realpath(path), needs);
  }

  async filesOf(notes: readonly FiledNote[]): Promise<NoteFilesOnDisk> {
    const { directories, files } = await this.#list(new Set(notes.map(({ id }) => id)));
    return new NoteFilesOnDisk(this.#root, directories, files, this.#needs);
  }

  makeDirectory(folderName: string): Promise<void> {
    return makeDirectory(this.#root, folderName);
  }

  /** What still holds something stays: it may be the user's own. */
  async removeEmptyDirectory(folderName: string): Promise<void> {
    await rmdir(join(this.#root, directoryNameOf(folderName))).catch(() => undefined);
  }

  async findNote(note: FiledNote): Promise<string | null> {
    const { files } = await this.#list(new Set([note.id]));
    for (const { directory, name } of files.get(note.id) ?? []) {
      const found = await readFiled(join(this.#root, directory, name), note);
      if (found?.kind === 'note') return join(this.#path, directory, name);
    }
    return null;
  }

  async findDirectory(folderName: string): Promise<string | null> {
    const name = directoryNameOf(folderName);
    const found = await lstat(join(this.#root, name)).catch(() => null);
    return found?.isDirectory() ? join(this.#path, name) : null;
  }

  /** In every directory: the user may have moved or renamed them. */
  async #list(noteIds: ReadonlySet<number>) {
    const files = new Map<number, NumberedFile[]>();
    const entries = await readdir(this.#root, { withFileTypes: true });
    const directories = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
    for (const directory of directories) {
      // One that cannot be read holds nothing of ours.
      for (const name of await readdir(join(this.#root, directory)).catch(() => [])) {
        const noteId = noteIdIn(name);
        if (!noteIds.has(noteId)) continue;
        files.set(noteId, [...(files.get(noteId) ?? []), { directory, name }]);
      }
    }
    return { directories, files };
  }
}

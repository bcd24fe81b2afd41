/*
 * Changes folders through `Containers` and then sees to what follows: windows are told, files are
 * updated and copies are dropped. The database goes first, and its answer decides whether anything
 * else happens. Creating and renaming finish in one call, while deleting runs in steps with pauses
 * between them.
 */
import type { IpcResult } from '../../../shared/ipcResult.ts';
import type { Push } from '../../core/hub/hub.ts';
import { turnTaker } from '../../core/inTurns.ts';
import { afterAnswer } from '../afterAnswer.ts';
import type { Containers, FolderAnswer } from './containers.ts';
import type { NoteEffects } from './noteEffects.ts';
import type { NoteNeighbours } from './noteNeighbours.ts';

interface FolderEditNeeds {
  containers: Containers;
  effects: NoteEffects;
  neighbours: NoteNeighbours;
  push: Push;
}

/** Thousands in one step would keep a dictation key waiting. */
const DELETED_AT_ONCE = 200;

/** What users do to their folders, with all that follows from it. */
export class FolderEdits {
  readonly #needs: FolderEditNeeds;

  constructor(needs: FolderEditNeeds) {
    this.#needs = needs;
  }

  createFolder(name: string, spaceId?: number | null): FolderAnswer {
    const answer = this.#needs.containers.createFolder(name, spaceId);
    // An answer without a folder means that nothing was stored, so neither windows nor files hear
    // of it.
    if (answer.folder) this.#foldersChanged(answer.folder.id);
    return answer;
  }

  renameFolder(id: number, name: string): FolderAnswer {
    const answer = this.#needs.containers.renameFolder(id, name);
    if (answer.folder) this.#foldersChanged(id);
    return answer;
  }

  /** Its notes wait in Recently deleted with their recordings; only their copies go. */
  async deleteFolder(id: number): Promise<IpcResult & { noteIds?: number[] }> {
    const { containers, effects, neighbours, push } = this.#needs;
    // Refused before the first step, so a folder that may not go keeps all its notes.
    if (!neighbours.canDeleteFolder(id)) return { success: false, error: 'shared_folder_admin_only' };
    const endStep = turnTaker();
    const noteIds: number[] = [];
    let answer: ReturnType<Containers['deleteFolder']>;
    // Runs at least once, also for a folder without notes. `isLeft` asks for another round, and
    // the ids of each round are collected because the work after the loop needs them together.
    do {
      answer = containers.deleteFolder(id, DELETED_AT_ONCE);
      noteIds.push(...(answer.noteIds ?? []));
      if (answer.isLeft) await endStep();
    } while (answer.isLeft);
    if (!answer.success) return answer;
    // Sent once after the last step, not after each, so windows do not reload while the folder is
    // half emptied.
    afterAnswer(() => {
      push.broadcastToWindows('onFolderDeleted', { id });
      push.broadcastToWindows('onDeletedNotesChanged');
    });
    effects.dropCopies(noteIds);
    effects.tellFiles('delete', { folderId: id });
    return { ...answer, noteIds };
  }

  #foldersChanged(folderId: number): void {
    afterAnswer(() => this.#needs.push.broadcastToWindows('onFoldersChanged'));
    this.#needs.effects.tellFiles('write', { folderId });
  }
}

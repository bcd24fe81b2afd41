import type { OverruledNote } from '../../../shared/bridge/accountRecords.ts';

export type NoteState = 'absent' | 'live' | 'trashed';

/** What sync has written. Whoever reads it looks at the rows: one may have changed twice on the way. */
export class SyncEffects {
  /** By row id, how each stood before. */
  readonly notes = new Map<number, NoteState>();
  readonly folders = new Set<number>();
  /** What this person has written, and a conflict has put into Recently deleted. */
  readonly overruled: OverruledNote[] = [];
  dictionary = false;
  snippets = false;
  speakersChanged = false;
  /** Part of a large download, such as a device's first. */
  isBulk = false;

  /** Takes the row as it was before the write. */
  noteWritten({ id, deleted_at }: { id: number; deleted_at: string | null }): void {
    if (!this.notes.has(id)) this.notes.set(id, deleted_at === null ? 'live' : 'trashed');
  }

  get isEmpty(): boolean {
    return this.notes.size + this.folders.size === 0 && !this.dictionary && !this.snippets;
  }
}

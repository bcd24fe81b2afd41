import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { TestDevice } from './testDevice.ts';

export const allNotes = (device: TestDevice) =>
  device.database.sql<NoteItem>('SELECT * FROM notes ORDER BY id').all();

export const textOf = ({ title, content, enhanced_content, transcript }: NoteItem) =>
  [title, content, enhanced_content, transcript].join();

export const linesOf = (text: string): string[] => text.match(/<\d+>/g) ?? [];

/** Which lines their writers have put where a team reads them. All others are private. */
export class GivenLines {
  readonly #lines = new Set<string>();
  /** By person, the folders and notes that they have put there, by their stable ids. */
  readonly #given = new Map<string, Set<string>>();
  readonly #personOf: (device: TestDevice) => string;

  constructor(personOf: (device: TestDevice) => string) {
    this.#personOf = personOf;
  }

  has(line: string): boolean {
    return this.#lines.has(line);
  }

  typed(device: TestDevice, note: NoteItem, line: string): void {
    if (this.#isShared(device, note.folder_id)) this.#lines.add(line);
  }

  moved(device: TestDevice, { client_note_id, folder_id }: NoteItem): void {
    this.#givenBy(device)[this.#isShared(device, folder_id) ? 'add' : 'delete'](client_note_id);
    this.look(device);
  }

  shared(device: TestDevice, folderId: number): void {
    const given = this.#givenBy(device);
    given.add(device.database.containers.getLiveFolder(folderId)?.client_folder_id ?? '');
    for (const note of allNotes(device))
      if (note.folder_id === folderId && !note.deleted_at) given.add(note.client_note_id);
    this.look(device);
  }

  /**
   * What stands in a note goes with it, also from a device that has not heard yet where it lies now. Of a folder only those go
   * along that others of this person's devices may have seen.
   */
  look(device: TestDevice): void {
    const given = this.#givenBy(device);
    const hasLeft = device.database.sql('SELECT 1 FROM sync_records WHERE local_id = ? AND seq > 0');
    for (const note of allNotes(device).filter(({ deleted_at }) => deleted_at === null)) {
      const folder = note.folder_id && device.database.containers.getLiveFolder(note.folder_id);
      const goesAlong = folder && given.has(folder.client_folder_id) && hasLeft.get(note.client_note_id);
      if (goesAlong) given.add(note.client_note_id);
      if (given.has(note.client_note_id)) for (const line of linesOf(textOf(note))) this.#lines.add(line);
    }
  }

  /** Also of a folder that was deleted. */
  #isShared({ database }: TestDevice, folderId: number | null): boolean {
    const shared = database.sql('SELECT 1 FROM folders WHERE id = ? AND shared_space_id IS NOT NULL');
    return shared.get(folderId) !== undefined;
  }

  #givenBy(device: TestDevice): Set<string> {
    const person = this.#personOf(device);
    const given = this.#given.get(person) ?? new Set();
    this.#given.set(person, given);
    return given;
  }
}

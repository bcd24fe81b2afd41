/*
 * Gives label tests a fake hub and a test database, and builds the label service anew before each
 * test and stops it afterwards. Calls on `bridge` go through the hub by member name, while the
 * note helpers write straight to the database. The returned helpers reach the current service
 * through `door`, so they work only once the hooks have run.
 */
import { afterEach, beforeEach } from 'vitest';
import type { Bridge } from '../../../shared/bridge/index.ts';
import type { labelMembers } from '../../../shared/bridge/labels.ts';
import type { NoteUpdates } from '../../../shared/bridge/noteRecords.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { NoteCache } from '../../transcripts/noteCache.ts';
import { createLabels, type LabelNeeds } from '../createLabels.ts';

type LabelBridge = Pick<Bridge, keyof typeof labelMembers>;

export const invited = (...addresses: string[]): string =>
  JSON.stringify(addresses.map((email) => ({ email })));

/** The label area on a new database for each test, asked as a window asks it. */
export function labelsTestBed() {
  const storage = storageTestBed();
  const { hub, call, pushed } = fakeHub();
  const vectors: LabelNeeds['vectors'] = { isReady: () => true, getVectors: async () => null };
  // Any property read gives back a function that forwards its name and arguments to `call`. That
  // includes `then`, so the proxy itself must not be awaited.
  const bridge = new Proxy({} as LabelBridge, {
    get:
      (_target, name: string) =>
      async (...values: unknown[]) =>
        call(name, ...values),
  });
  let door: ReturnType<typeof createLabels>;
  beforeEach(() => {
    // Emptied in place, because tests hold this same array.
    pushed.length = 0;
    vectors.getVectors = async () => null;
    door = createLabels({ ...storage, hub, vectors, noteCache: new NoteCache(storage.database) });
  });
  afterEach(() => door.stop());

  return {
    storage,
    bridge,
    call,
    pushed,
    vectors,
    noteChanged: (id: number) => door.noteChanged(id),
    // Answers 0 when the call returns no label.
    addLabel: async (name: string) => (await bridge.createLabel({ name })).label?.id ?? 0,
    addMeeting(title: string, fields: NoteUpdates = {}, createdAt = '2024-05-01 10:00:00'): number {
      const { database } = storage;
      const { id } = database.notes.saveNote(title, '', 'meeting').note;
      database.notes.updateNote(id, fields);
      // Set by SQL after saving, so that a test can fix the order of its notes.
      database.sql('UPDATE notes SET created_at = ? WHERE id = ?').run(createdAt, id);
      return id;
    },
    /** A word for each note's link to the label. */
    states: (labelId: number, noteIds: readonly number[]) =>
      noteIds.map((id) => {
        const links = storage.database.labelLinks.getNoteLabels(id, { includeRejected: true });
        const link = links.find(({ label_id }) => label_id === labelId);
        // An applied link without `confirmed_at` reads as 'auto' and a confirmed one as 'applied'.
        // Other states keep their own word, and a missing link is 'none'.
        return link?.state === 'applied' && !link.confirmed_at ? 'auto' : (link?.state ?? 'none');
      }),
  };
}

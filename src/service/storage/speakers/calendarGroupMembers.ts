import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import type { Store } from '../store.ts';
import { groupsOfParticipants, rebuildGroupMembers } from './deriveGroupMembers.ts';

/** For each mailing list, the profiles that are known to be on it. */
export type GroupMembers = ReadonlyMap<string, ReadonlySet<number>>;

/** An invitation to a mailing list names nobody. This is derived from the names that the user gave in such meetings. */
export class CalendarGroupMembers {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
  }

  getCalendarGroupMembers(): GroupMembers {
    const rows = this.#store.sql<{ group_email: string; profile_id: number }>(
      'SELECT group_email, profile_id FROM calendar_group_members',
    );
    const groups = new Map<string, Set<number>>();
    for (const { group_email, profile_id } of rows.all()) {
      groups.set(group_email, (groups.get(group_email) ?? new Set<number>()).add(profile_id));
    }
    return groups;
  }

  /** These groups, or all. Answers how many members they have. */
  rebuildCalendarGroupMembers(groups?: Iterable<string>): number {
    const only = groups && new Set([...groups].flatMap((group) => normalizeEmail(group) ?? []));
    if (only?.size === 0) return 0;
    return this.#store.operation('Error rebuilding calendar group members', () =>
      rebuildGroupMembers((text) => this.#store.sql(text), only),
    );
  }

  refreshCalendarGroupMembersForNote(noteId: number): number {
    const participants = this.#store.sql<string | null>('SELECT participants FROM notes WHERE id = ?');
    return this.rebuildCalendarGroupMembers(groupsOfParticipants(participants.pluck().get(noteId)));
  }

  /** Asked while the notes still stand. What it answers is run once they are gone. */
  forget(noteIds: readonly number[]): () => void {
    const taught = this.#store.sql<string>(`
      SELECT DISTINCT group_email FROM calendar_group_members WHERE note_id IN (SELECT value FROM json_each(?))`);
    const groups = taught.pluck().all(JSON.stringify(noteIds));
    return () => void this.rebuildCalendarGroupMembers(groups);
  }
}

import { normalizeEmail } from '../../../shared/calendar/attendeeKinds.ts';
import { addressesOfKind, parseAttendeeList } from '../../../shared/calendar/attendees.ts';
import type { TableGroup } from '../schema/tables.ts';
import type { Store } from '../store.ts';

/** For each mailing list, the profiles that are known to be on it. */
export type GroupMembers = ReadonlyMap<string, ReadonlySet<number>>;

interface NamedVoice {
  note_id: number;
  profile_id: number | null;
  created_at: string | null;
  participants: string | null;
}

export const groupsOfParticipants = (participants: string | null | undefined): Set<string> =>
  addressesOfKind(parseAttendeeList(participants), 'group');

/** Whoever the user named in a meeting that went to a list is on that list. The latest naming is the evidence. */
export function deriveGroupMembers(
  voices: readonly NamedVoice[],
  only?: ReadonlySet<string>,
): Map<string, Map<number, NamedVoice>> {
  const groups = new Map<string, Map<number, NamedVoice>>();
  for (const voice of voices) {
    if (voice.profile_id === null) continue;
    for (const group of groupsOfParticipants(voice.participants)) {
      if (only && !only.has(group)) continue;
      const members = groups.get(group) ?? new Map<number, NamedVoice>();
      const evidence = members.get(voice.profile_id);
      if (!evidence || (voice.created_at ?? '') > (evidence.created_at ?? ''))
        members.set(voice.profile_id, voice);
      groups.set(group, members);
    }
  }
  return groups;
}

function rebuild(sql: Store['sql'], only?: ReadonlySet<string>): number {
  const named = sql<NamedVoice>(`
    SELECT m.note_id, m.profile_id, m.created_at, n.participants FROM speaker_mappings m
    JOIN notes n ON n.id = m.note_id JOIN speaker_profiles p ON p.id = m.profile_id
    WHERE m.source = 'user' AND n.participants IS NOT NULL`);
  const clear = sql(`
    DELETE FROM calendar_group_members WHERE @only IS NULL OR group_email IN (SELECT value FROM json_each(@only))`);
  const insert = sql(`
    INSERT INTO calendar_group_members (group_email, profile_id, note_id, created_at)
    VALUES (@group, @profile_id, @note_id, COALESCE(@created_at, CURRENT_TIMESTAMP))`);
  const rows = [...deriveGroupMembers(named.all(), only)].flatMap(([group, members]) =>
    [...members.values()].map((evidence) => ({ ...evidence, group })),
  );
  clear.run({ only: only ? JSON.stringify([...only]) : null });
  for (const row of rows) insert.run(row);
  return rows.length;
}

export const calendarGroupTables: TableGroup = {
  tables: {
    calendar_group_members: {
      columns: `
        group_email TEXT NOT NULL,
        profile_id INTEGER NOT NULL REFERENCES speaker_profiles(id) ON DELETE CASCADE,
        note_id INTEGER,
        created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
        PRIMARY KEY (group_email, profile_id)`,
    },
  },
  indexes:
    'CREATE INDEX IF NOT EXISTS idx_calendar_group_members_profile ON calendar_group_members (profile_id)',
  migrate(db, joined) {
    if (joined.has('calendar_group_members')) rebuild((text) => db.prepare(text));
  },
};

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
      rebuild((text) => this.#store.sql(text), only),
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

/*
 * Works out who is on a mailing list from the speakers that the user named in meetings with that
 * list among the participants. `rebuildGroupMembers` reads the namings, has `deriveGroupMembers`
 * reduce them to one piece of evidence for each group and profile, and replaces the stored rows
 * with the result. Groups in `only` are compared letter by letter, so they must be spelled as
 * `groupsOfParticipants` gives them.
 */
import type { Statement } from 'better-sqlite3';
import { addressesOfKind, parseAttendeeList } from '../../../shared/calendar/attendees.ts';

type Prepare = <Row = unknown>(text: string) => Statement<unknown[], Row>;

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
      // Compared as text. A naming without a date counts as the oldest, and of two with the same
      // date the one read first stays.
      if (!evidence || (voice.created_at ?? '') > (evidence.created_at ?? ''))
        members.set(voice.profile_id, voice);
      groups.set(group, members);
    }
  }
  return groups;
}

/** Writes these groups anew, or all. Answers how many members they have. */
export function rebuildGroupMembers(sql: Prepare, only?: ReadonlySet<string>): number {
  const named = sql<NamedVoice>(`
    SELECT m.note_id, m.profile_id, m.created_at, n.participants FROM speaker_mappings m
    JOIN notes n ON n.id = m.note_id JOIN speaker_profiles p ON p.id = m.profile_id
    WHERE m.source = 'user' AND n.participants IS NOT NULL`);
  // Null for `only` empties the table, while an empty list clears nothing. A group that has lost
  // its last evidence is cleared here and gets no new rows.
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

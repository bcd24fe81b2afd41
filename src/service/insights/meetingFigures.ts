/*
 * Works out the figures on meetings and the people the user met most. meetingFigures needs only
 * the meetings. For the people, namePartners first joins entries that belong to one person, and
 * rankPartners then adds up the meetings of each. Ranking before the joining would split a
 * person's time between a name and an address.
 */
import type { InsightsDigest } from '../../shared/bridge/home.ts';
import { mailboxOf } from '../../shared/emailAddress.ts';
import { groupBy } from '../../shared/groupBy.ts';
import { sumOf } from '../../shared/sumOf.ts';
import type { NoteWithPeople, Person } from '../transcripts/people.ts';
import type { NoteSpeaker } from '../transcripts/voices.ts';
import { emailFitsName } from './names.ts';

export interface Meeting extends NoteWithPeople {
  speakers: readonly NoteSpeaker[];
  spanSeconds: number;
}

interface Partner {
  name: string | null;
  email: string | null;
  noteIds: number[];
}

/** A voice with less of the talk is crosstalk. */
const PARTICIPANT_SHARE = 0.03;
/**
 * Applied after sorting, so those with the least shared time drop out.
 */
const MAX_PEOPLE = 6;

const ownSeconds = ({ speakers }: Meeting): number => speakers.find(({ you }) => you)?.seconds ?? 0;
const talkSeconds = ({ speakers }: Meeting): number => sumOf(speakers, ({ seconds }) => seconds);
const othersIn = ({ speakers }: Meeting): number =>
  speakers.filter(({ you, share }) => !you && share >= PARTICIPANT_SHARE).length;

/**
 * Weighs by time: 30 of 120 seconds and 300 of 480 make 330 / 600, or 0.55, and not the average of
 * the two shares. No meetings give null instead of a division by zero.
 */
const shareIn = (meetings: readonly Meeting[]) => ({
  count: meetings.length,
  youShare: meetings.length > 0 ? sumOf(meetings, ownSeconds) / sumOf(meetings, talkSeconds) : null,
});

export function meetingFigures(meetings: readonly Meeting[]): InsightsDigest['meetings'] {
  // Shares are taken only from meetings in which the user spoke, which also keeps the divisor
  // above zero. One without any other participant is in the count but in neither group.
  const spokenIn = meetings.filter((meeting) => ownSeconds(meeting) > 0);
  return {
    count: meetings.length,
    seconds: Math.round(sumOf(meetings, ({ spanSeconds }) => spanSeconds)),
    oneOnOne: shareIn(spokenIn.filter((meeting) => othersIn(meeting) === 1)),
    group: shareIn(spokenIn.filter((meeting) => othersIn(meeting) > 1)),
  };
}

/** Gives addresses the names that are known for them. One that spells exactly one name is that person's. */
export function namePartners(people: readonly Person[], nameByEmail: ReadonlyMap<string, string>): Partner[] {
  // A name with an "@" is really an address: it is replaced by the known name, or by null if there
  // is none.
  const partners = people.map(({ name, email, noteIds }) => ({
    name: name.includes('@') ? (nameByEmail.get(email?.toLowerCase() ?? '') ?? null) : name,
    email,
    noteIds,
  }));
  const names = [...new Set(partners.flatMap(({ name }) => name?.toLowerCase() ?? []))];
  const whoIs = ({ name, email }: Partner) => {
    if (name) return name.toLowerCase();
    // "mlind" fits both Mara Lind and Mia Lind; if both are present, the address stays on its own.
    const spelled = names.filter((known) => emailFitsName(mailboxOf(email ?? ''), known));
    return spelled.length === 1 ? spelled[0] : email;
  };
  return [...groupBy(partners, whoIs).values()].map((same) => {
    const named = same.find(({ name }) => name);
    // The ids are made unique, so a meeting that lists someone by name and by address counts once.
    return {
      name: named?.name ?? null,
      email: named?.email ?? same.find(({ email }) => email)?.email ?? null,
      noteIds: [...new Set(same.flatMap(({ noteIds }) => noteIds))],
    };
  });
}

/** By the time of the meetings that the user shared with them. */
export function rankPartners(
  partners: readonly Partner[],
  meetings: readonly Meeting[],
): InsightsDigest['people'] {
  const spans = new Map(meetings.map(({ id, spanSeconds }) => [id, spanSeconds]));
  // Entries with neither a name nor an address are dropped, as are those without any shared time.
  // Equal times are ordered by name.
  return partners
    .map(({ noteIds, ...person }) => ({
      ...person,
      meetings: noteIds.length,
      seconds: Math.round(sumOf(noteIds, (id) => spans.get(id) ?? 0)),
    }))
    .filter(({ seconds, name, email }) => seconds > 0 && (name || email))
    .sort((a, b) => b.seconds - a.seconds || String(a.name).localeCompare(String(b.name)))
    .slice(0, MAX_PEOPLE);
}

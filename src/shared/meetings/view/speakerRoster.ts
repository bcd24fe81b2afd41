import type { CalendarAttendee } from '../../bridge/calendarRecords.ts';
import { groupBy } from '../../groupBy.ts';
import type { Translate } from '../../translate.ts';
import {
  hasGuessedVoice,
  isTeammatesVoice,
  type TranscriptSegment,
  YOU_SPEAKER_KEY,
} from '../transcript/segmentFields.ts';
import { assignSpeakerColors, speakerColorVar } from '../transcript/speakerPalette.ts';
import { speakerStats } from '../transcript/speakerStats.ts';
import { resolveSegmentSpeakerName, type SpeakerMappings } from '../transcript/transcriptSegments.ts';
import { speakerKeyOf, type TranscriptTurn } from '../transcript/transcriptTurns.ts';

/** One person of a transcript. */
export interface SpeakerRosterEntry {
  key: string;
  isYou: boolean;
  label: string;
  /** Never the owner's. */
  resolvedName?: string;
  /** A guess from a saved voice, only while there is no name. */
  suggestedName?: string;
  suggestedProfileId?: number;
  /** The voices that were told apart and are this person's. */
  speakerIds: string[];
  /** Nobody has told these voices apart yet, so they may be several people's. */
  isGuess: boolean;
  color: string;
  seconds: number;
  /** Of everyone's talk time, 0 to 1. */
  share: number;
  turnCount: number;
  longestTurnId?: string;
  firstTurnId?: string;
}

/** By speaker key, the one who talks most first. */
export type SpeakerRoster = ReadonlyMap<string, SpeakerRosterEntry>;

/** A name that can be given to a voice. One without an id has no saved voice. */
export interface SpeakerChoiceProfile {
  id?: number;
  display_name: string;
  email: string | null;
  /** Somebody of this transcript has the name. */
  isHere?: boolean;
}

export const FIRST_SPEAKER_COLOR = speakerColorVar(0);

export const speakerNumber = (speakerId: string): number =>
  Number(/speaker_(\d+)/.exec(speakerId)?.[1] ?? 0) + 1;

export const unnamedSpeakerLabel = (speakerId: string | null | undefined, t: Translate): string =>
  speakerId ? t('notes.speaker.label', { n: speakerNumber(speakerId) }) : t('notes.speaker.them');

interface RosterOptions {
  mappings: SpeakerMappings;
  t: Translate;
  /** A file has no other side of a call. */
  isUpload?: boolean | undefined;
}

function identify(key: string, own: TranscriptSegment[], { mappings, t, isUpload }: RosterOptions) {
  const ids = own.flatMap(({ speaker }) => (speaker && speaker !== YOU_SPEAKER_KEY ? speaker : []));
  const speakerIds = [...new Set(ids)];
  if (key === YOU_SPEAKER_KEY) return { isYou: true, speakerIds, label: t('notes.speaker.you') };
  const resolvedName = own[0] && resolveSegmentSpeakerName(own[0], mappings);
  if (resolvedName) return { isYou: false, speakerIds, label: resolvedName, resolvedName };
  const { suggestedName, suggestedProfileId } = own.find((segment) => segment.suggestedName) ?? {};
  const label = unnamedSpeakerLabel(speakerIds[0] ?? (isUpload ? 'speaker_0' : null), t);
  return { isYou: false, speakerIds, label, suggestedName, suggestedProfileId };
}

/** Somebody who only said "um" has an entry too, without turns. */
export function buildSpeakerRoster(
  segments: readonly TranscriptSegment[],
  turns: readonly TranscriptTurn[],
  mappings: SpeakerMappings,
  t: Translate,
  isUpload = false,
): SpeakerRoster {
  const colors = assignSpeakerColors(turns.map(({ speakerKey }) => speakerKey));
  const figures = new Map(speakerStats(turns).map(({ speakerKey, ...figure }) => [speakerKey, figure]));
  const entries = [...groupBy(segments, (segment) => speakerKeyOf(segment, mappings))].map(
    ([key, own]): SpeakerRosterEntry => ({
      key,
      ...identify(key, own, { mappings, t, isUpload }),
      isGuess: own.some(hasGuessedVoice),
      color: colors.get(key) ?? FIRST_SPEAKER_COLOR,
      ...(figures.get(key) ?? { seconds: 0, share: 0, turnCount: 0 }),
    }),
  );
  entries.sort((one, other) => other.share - one.share || one.label.localeCompare(other.label));
  return new Map(entries.map((entry) => [entry.key, entry]));
}

export const speakersWithTurns = (roster: SpeakerRoster): SpeakerRosterEntry[] =>
  [...roster.values()].filter(({ turnCount }) => turnCount > 0);

export const hasMultipleSpeakers = (roster: SpeakerRoster, turnCount: number): boolean =>
  turnCount > 0 && speakersWithTurns(roster).length >= 2;

/** A name is kept with a voice, and somebody known only by their side of the call has none. */
export const canBeNamed = ({ isYou, speakerIds }: SpeakerRosterEntry): boolean =>
  !isYou && speakerIds.length > 0;

/** Of a guessed voice, and of a teammate who recorded, only a turn can be given a name. */
export const canBeNamedAtOnce = (entry: SpeakerRosterEntry): boolean =>
  canBeNamed(entry) && !entry.isGuess && !entry.speakerIds.every(isTeammatesVoice);

/** The saved person whose name a speaker has: of namesakes the one to whom the voice was given. */
export function savedPersonOf(
  { resolvedName, speakerIds }: SpeakerRosterEntry,
  profiles: readonly SpeakerChoiceProfile[],
  profileIds: Readonly<Record<string, number | null>>,
): (SpeakerChoiceProfile & { id: number }) | null {
  const namesakes = profiles.filter(
    (profile): profile is SpeakerChoiceProfile & { id: number } =>
      profile.id !== undefined && profile.display_name === resolvedName,
  );
  return (
    namesakes.find(({ id }) => speakerIds.some((voice) => profileIds[voice] === id)) ?? namesakes[0] ?? null
  );
}

/** Whoever recorded the meeting: the user, or a teammate. */
export const hasOwner = (attendees: readonly CalendarAttendee[]): boolean =>
  attendees.some(({ self, user }) => self || user !== undefined);

/** Its owner counts, invited or not. */
export function peopleCount(attendees: readonly CalendarAttendee[], speakerKeys: readonly string[]): number {
  if (attendees.length === 0) return new Set(speakerKeys).size;
  return attendees.length + (hasOwner(attendees) ? 0 : 1);
}

/** Of the first and the last word. A single word gives its first letters. */
export function personInitials(name: string, lettersOfOneWord = 1): string {
  const [first = ['?'], ...others] = (name.match(/\S+/g) ?? []).map((word) => [...word]);
  const last = others.at(-1);
  return (last ? [first[0], last[0]] : first.slice(0, lettersOfOneWord)).join('').toUpperCase();
}

import type { VoiceCluster, VoiceMember, VoiceSample } from '../../../shared/bridge/speakerRecords.ts';
import { roundTo } from '../../../shared/roundTo.ts';
import { commonInvitees } from '../../../shared/speakers/grouping/linkRules.ts';
import { centroidOf, dot } from '../../../shared/speakers/voiceVector.ts';
import { type DirectoryItem, isVoice, type VoiceItem } from './directoryItems.ts';

/** Below it two voices of a card look like different people, and the card asks the user to listen first. */
export const LOW_COHESION_SIMILARITY = 0.6;
const SAMPLE_CLIPS = 3;

/** A card with what never leaves the service. */
export interface DirectoryCard extends VoiceCluster {
  /** In the order of their keys. */
  voices: VoiceItem[];
  centroid: Float32Array;
  /** The people on whom the calendars of all its meetings agree. */
  calendar: ReadonlySet<string> | null;
}

/** What cards are described from. */
export interface CardSources {
  items: readonly DirectoryItem[];
  memberOf(voice: VoiceItem): VoiceMember;
}

export const publicCluster = ({ voices, centroid, calendar, ...card }: DirectoryCard): VoiceCluster => card;

/** More meetings first, then more talk. */
export const sortClusters = <Card extends VoiceCluster>(cards: Card[]): Card[] =>
  cards.sort(
    (a, b) => b.meetingCount - a.meetingCount || b.talkSeconds - a.talkSeconds || a.id.localeCompare(b.id),
  );

/** A card keeps its id through every build for as long as its voices stay the same. */
export function clusterId(keys: readonly string[]): string {
  const [offset, prime] = [0x811c9dc5, 0x01000193];
  const text = keys.join('|');
  const lane = (start: number, factor: number) =>
    text
      .split('')
      .reduce((hash, unit) => Math.imul(hash ^ unit.charCodeAt(0), factor) >>> 0, start)
      .toString(36);
  return `vc_${lane(offset, prime)}${lane(prime, offset)}_${keys.length}`;
}

/** Of a person who was heard for years, so many voices tell enough. */
const COMPARED_VOICES = 200;

function cohesionOf(voices: readonly VoiceItem[]): VoiceCluster['cohesion'] {
  const compared = voices.slice(-COMPARED_VOICES);
  const pairs = compared.flatMap((a, position) =>
    compared.slice(position + 1).map((b) => dot(a.vector, b.vector)),
  );
  if (pairs.length === 0) return null;
  const least = pairs.reduce((a, b) => Math.min(a, b), 1);
  return { min: roundTo(3, least), mean: roundTo(3, pairs.reduce((a, b) => a + b) / pairs.length) };
}

/** The longest clips, one a meeting. */
const samplesOf = (members: readonly VoiceMember[]): VoiceSample[] =>
  members
    .flatMap(({ clip, talkSeconds: _, ...member }) => (clip ? [{ ...member, ...clip }] : []))
    .sort((a, b) => b.end - b.start - (a.end - a.start) || a.noteId - b.noteId)
    .filter((sample, position, all) => all.findIndex(({ noteId }) => noteId === sample.noteId) === position)
    .slice(0, SAMPLE_CLIPS);

/** The card of these items, without name candidates yet. A saved person alone makes none. */
export function describeCluster(
  indices: readonly number[],
  { items, memberOf }: CardSources,
): DirectoryCard | null {
  const group = indices.flatMap((index) => items[index] ?? []);
  const voices = group.filter(isVoice).sort((a, b) => (a.key < b.key ? -1 : 1));
  const [first] = voices;
  if (!first) return null;
  const anchor = group.find((item) => item.kind === 'profile');
  const members = voices
    .map(memberOf)
    .sort((a, b) => (b.date ?? '').localeCompare(a.date ?? '') || a.noteId - b.noteId);
  const dates = members.flatMap(({ date }) => date ?? []).sort();
  const cohesion = cohesionOf(voices);
  return {
    id: clusterId(voices.map(({ key }) => key)),
    members,
    meetingCount: new Set(members.map(({ noteId }) => noteId)).size,
    talkSeconds: Math.round(members.reduce((sum, { talkSeconds }) => sum + talkSeconds, 0)),
    firstDate: dates[0] ?? null,
    lastDate: dates.at(-1) ?? null,
    samples: samplesOf(members),
    cohesion,
    lowCohesion: cohesion !== null && cohesion.min < LOW_COHESION_SIMILARITY,
    anchor: anchor ? { profileId: anchor.profileId, name: anchor.name, email: anchor.email } : null,
    candidates: { invitees: [], profile: null, macWhisper: [] },
    prefill: null,
    voices,
    centroid: centroidOf(voices.map(({ vector }) => vector)) ?? first.vector,
    calendar: commonInvitees(voices),
  };
}

export const describeSubset = (keys: readonly string[], sources: CardSources): DirectoryCard | null =>
  describeCluster(
    sources.items.flatMap(({ key }, index) => (keys.includes(key) ? [index] : [])),
    sources,
  );

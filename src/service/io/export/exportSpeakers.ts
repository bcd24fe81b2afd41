import type { SpeakerMapping, SpeakerProfile } from '../../../shared/bridge/speakerRecords.ts';
import { groupBy } from '../../../shared/groupBy.ts';
import {
  canonicalizeSpeakerStatus,
  type TranscriptSpeakerStatus,
  YOU_SPEAKER_KEY,
} from '../../../shared/meetings/transcript/segmentFields.ts';
import type { StoredSegment } from '../../../shared/transcripts/transcriptEntries.ts';
import { assignedByHand } from '../../meetings/alignment/assignedByHand.ts';
import { REMOTE_UNKNOWN } from '../../meetings/alignment/records.ts';
import { trimmed } from '../../storage/values.ts';

interface ExportSpeaker {
  id: string;
  name: string | null;
  email: string | null;
  you: boolean;
  confirmed: boolean;
}

export interface KnownSpeakers {
  mappings: ReadonlyArray<Pick<SpeakerMapping, 'speaker_id' | 'profile_id' | 'display_name'>>;
  profiles: ReadonlyArray<Pick<SpeakerProfile, 'id' | 'display_name' | 'email'>>;
}

export type SpeakerIdOf = (line: StoredSegment) => string | null;

function voiceOf({ speaker, source }: StoredSegment): string | null {
  if (!speaker) return source === 'mic' ? YOU_SPEAKER_KEY : null;
  return speaker === REMOTE_UNKNOWN ? null : String(speaker);
}

/** Null where nobody knows who spoke. What the user gave to somebody by hand is that one's, who may have a voice here, too. */
export function speakerIds(
  lines: readonly StoredSegment[],
  { mappings }: Pick<KnownSpeakers, 'mappings'>,
): SpeakerIdOf {
  const byHand = assignedByHand(lines);
  const voices = new Map([
    ...lines.flatMap((line) =>
      byHand.has(line) ? [] : [[trimmed(line.speakerName), voiceOf(line)] as const],
    ),
    ...mappings.map((mapping) => [trimmed(mapping.display_name), mapping.speaker_id] as const),
  ]);
  return (line) => {
    const name = trimmed(line.speakerName);
    return byHand.has(line) ? (voices.get(name) ?? `name:${name}`) : voiceOf(line);
  };
}

function rankOf(id: string): number {
  if (id === YOU_SPEAKER_KEY) return -1;
  return Number(/^speaker_(\d+)$/.exec(id)?.[1] ?? Number.MAX_SAFE_INTEGER);
}

/** Of equally frequent names the one that was heard first. */
function usualName(lines: readonly StoredSegment[], status: TranscriptSpeakerStatus): string | undefined {
  const names = lines
    .filter(
      (line) => !line.speakerIsPlaceholder && canonicalizeSpeakerStatus(line.speakerStatus, line) === status,
    )
    .map(({ speakerName }) => trimmed(speakerName))
    .filter(Boolean);
  return [...groupBy(names, (name) => name).values()].sort((one, other) => other.length - one.length)[0]?.[0];
}

function speakerOf(
  id: string,
  lines: readonly StoredSegment[],
  { mappings, profiles }: KnownSpeakers,
): ExportSpeaker {
  if (id === YOU_SPEAKER_KEY) return { id, name: null, email: null, you: true, confirmed: true };
  const mapping = mappings.find(({ speaker_id }) => speaker_id === id);
  const profile = profiles.find((candidate) => candidate.id === mapping?.profile_id);
  const name =
    usualName(lines, 'locked') || trimmed(mapping?.display_name) || usualName(lines, 'confirmed') || null;
  // A name that the user locked on the lines may be somebody else than the saved voice.
  const isProfile = [mapping, profile].some(
    (known) => trimmed(known?.display_name).toLowerCase() === name?.toLowerCase(),
  );
  return {
    id,
    name,
    email: (isProfile && trimmed(profile?.email)) || null,
    you: false,
    confirmed: name !== null,
  };
}

/** Everyone who speaks in these lines, the user first. A suggestion is no name. */
export const buildSpeakers = (
  lines: readonly StoredSegment[],
  idOf: SpeakerIdOf,
  known: KnownSpeakers,
): ExportSpeaker[] =>
  [...groupBy(lines, idOf)]
    .flatMap(([id, own]) => (id === null ? [] : speakerOf(id, own, known)))
    .sort((one, other) => rankOf(one.id) - rankOf(other.id) || (one.id < other.id ? -1 : 1));

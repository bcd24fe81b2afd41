import { groupBy } from '../../groupBy.ts';
import { isTeammatesVoice, type TranscriptSegment } from '../transcript/segmentFields.ts';
import {
  applyTranscriptSpeakerPatch,
  lockTranscriptSpeaker,
  resolveSegmentSpeakerName,
  type SpeakerMappings,
} from '../transcript/transcriptSegments.ts';
import { speakerKeyOf } from '../transcript/transcriptTurns.ts';
import type { SpeakerChoiceProfile, SpeakerRosterEntry } from './speakerRoster.ts';

type Segments = readonly TranscriptSegment[];

const NO_SUGGESTION = { suggestedName: undefined, suggestedProfileId: undefined };

/**
 * The voices of which most lines are this person's. Somebody who was given one turn by hand shares its voice with
 * another, and their name must not become that voice's. A teammate who recorded has his own name.
 */
export function ownVoices(entry: SpeakerRosterEntry, segments: Segments, names: SpeakerMappings): string[] {
  const byVoice = groupBy(segments, ({ speaker }) => speaker);
  return entry.speakerIds.filter((speakerId) => {
    if (isTeammatesVoice(speakerId)) return false;
    const lines = byVoice.get(speakerId) ?? [];
    return lines.filter((line) => speakerKeyOf(line, names) === entry.key).length * 2 > lines.length;
  });
}

export const nameSegments = (
  segments: Segments,
  isMeant: (segment: TranscriptSegment) => boolean,
  speakerName: string,
  suggestedProfileId?: number,
): TranscriptSegment[] =>
  segments.map((segment) =>
    isMeant(segment)
      ? lockTranscriptSpeaker(segment, {
          ...NO_SUGGESTION,
          speakerName,
          speakerIsPlaceholder: false,
          suggestedProfileId,
        })
      : segment,
  );

export const dropSuggestions = (segments: Segments, speakerIds: readonly string[]): TranscriptSegment[] =>
  segments.map((segment) =>
    speakerIds.includes(segment.speaker ?? '')
      ? applyTranscriptSpeakerPatch(segment, { ...NO_SUGGESTION, speakerStatus: undefined })
      : segment,
  );

/** Whether another speaker has this name already. */
export const isNameOfAnother = (
  name: string,
  { key }: SpeakerRosterEntry,
  segments: Segments,
  names: SpeakerMappings,
): boolean =>
  segments.some(
    (segment) =>
      speakerKeyOf(segment, names) !== key &&
      resolveSegmentSpeakerName(segment, names)?.toLowerCase() === name.toLowerCase(),
  );

/** The saved voices, and after them the names that only this transcript knows. */
export function namingChoices(
  profiles: readonly SpeakerChoiceProfile[],
  segments: Segments,
  names: SpeakerMappings,
): SpeakerChoiceProfile[] {
  const used = new Set(segments.flatMap(({ speaker = '', speakerName }) => [names[speaker], speakerName]));
  const here = new Map([...used].flatMap((name) => (name ? [[name.toLowerCase(), name] as const] : [])));
  const saved = profiles.map((profile) => ({
    ...profile,
    isHere: here.has(profile.display_name.toLowerCase()),
  }));
  for (const { display_name } of saved) here.delete(display_name.toLowerCase());
  const unsaved = [...here.values()].map((name) => ({ display_name: name, email: null, isHere: true }));
  return [...saved, ...unsaved];
}

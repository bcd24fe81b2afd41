import {
  isTranscriptSpeakerLocked,
  type SpeakerLockFields,
  type TranscriptSpeakerStatus,
} from '../meetings/transcript/segmentFields.ts';
import type { SpeakerPatch } from '../meetings/transcript/transcriptSegments.ts';

// The one rule of every automatic step: a line whose speaker the user fixed keeps it.

export const SPEAKER_STATUS = {
  PROVISIONAL: 'provisional',
  CONFIRMED: 'confirmed',
  SUGGESTED: 'suggested',
  LOCKED: 'locked',
} as const satisfies Record<string, TranscriptSpeakerStatus>;

export const isSpeakerLocked = isTranscriptSpeakerLocked;

export const canAutoRelabelSpeaker = (segment: SpeakerLockFields | null | undefined): boolean =>
  !isSpeakerLocked(segment);

/** Changes the segment in place. A field that is set to `undefined` is removed. */
export function patchSpeaker<Segment extends object>(segment: Segment, patch: SpeakerPatch): Segment {
  for (const [field, value] of Object.entries(patch)) {
    if (value === undefined) Reflect.deleteProperty(segment, field);
    else Reflect.set(segment, field, value);
  }
  return segment;
}

export function applyConfirmedSpeaker<Segment extends SpeakerLockFields>(
  segment: Segment,
  patch: SpeakerPatch = {},
): Segment {
  if (!isSpeakerLocked(segment))
    return patchSpeaker(segment, { ...patch, speakerStatus: SPEAKER_STATUS.CONFIRMED });
  segment.speakerLockSource ||= 'user';
  return patchSpeaker(segment, { speakerStatus: SPEAKER_STATUS.LOCKED, speakerLocked: true });
}

export const applySuggestedSpeaker = <Segment extends SpeakerLockFields>(
  segment: Segment,
  patch: SpeakerPatch = {},
): Segment =>
  isSpeakerLocked(segment)
    ? segment
    : patchSpeaker(segment, { ...patch, speakerStatus: SPEAKER_STATUS.SUGGESTED });

/** The patch that gives a line a name, and ends any suggestion. */
export const confirmedName = (speakerName: string): SpeakerPatch => ({
  speakerName,
  speakerIsPlaceholder: false,
  suggestedName: undefined,
  suggestedProfileId: undefined,
});

/** The patch that offers a saved person for a line. */
export const suggestedPerson = (profile: { id: number; display_name: string }): SpeakerPatch => ({
  suggestedName: profile.display_name,
  suggestedProfileId: profile.id,
});

/** The patch that makes a line's voice an unnamed one again. */
export const REOPENED: SpeakerPatch = { speakerName: undefined, speakerIsPlaceholder: true };

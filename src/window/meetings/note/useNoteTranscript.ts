import { useCallback, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { isEpochStamp, type TranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';
import type { SpeakerMappings } from '../../../shared/meetings/transcript/transcriptSegments.ts';
import { buildTurns, type TranscriptMode } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import {
  buildSpeakerRoster,
  meetingClock,
  timelineOriginEpochMs,
  turnsSpanSeconds,
} from '../../../shared/meetings/view/index.ts';

const LONGEST_OF_FILE_SECONDS = 30;

export type NoteTranscript = ReturnType<typeof useNoteTranscript>;

/** What the views show of a note's lines. Nothing is worked out again unless what it is made from has changed. */
export function useNoteTranscript(
  segments: readonly TranscriptSegment[],
  speakerMappings: SpeakerMappings,
  mode: TranscriptMode,
  audioOrigin: number | null,
  isUpload: boolean,
  audioSeconds: number | null,
) {
  const { t } = useTranslation();
  // Rebuilt lines are on the audio's clock already, and need not be built again when its origin becomes known
  const hasLiveStamps = useMemo(() => segments.some(({ timestamp }) => isEpochStamp(timestamp)), [segments]);
  const originEpochMs = hasLiveStamps ? audioOrigin : null;
  const longestSeconds = isUpload ? LONGEST_OF_FILE_SECONDS : undefined;
  const cleanTurns = useMemo(
    () => buildTurns(segments, { mode: 'clean', originEpochMs, speakerMappings, longestSeconds }),
    [segments, originEpochMs, speakerMappings, longestSeconds],
  );
  const turns = useMemo(
    () =>
      mode === 'clean'
        ? cleanTurns
        : buildTurns(segments, { mode, originEpochMs, speakerMappings, longestSeconds }),
    [mode, cleanTurns, segments, originEpochMs, speakerMappings, longestSeconds],
  );
  const roster = useMemo(
    () => buildSpeakerRoster(segments, cleanTurns, speakerMappings, t, isUpload),
    [segments, cleanTurns, speakerMappings, t, isUpload],
  );
  const spanSeconds = useMemo(
    // Rebuilt lines count from the beginning of the recording
    () => turnsSpanSeconds(hasLiveStamps ? cleanTurns : [{ start: 0, end: 0 }, ...cleanTurns]),
    [hasLiveStamps, cleanTurns],
  );
  return {
    segments,
    cleanTurns,
    /** How long the recording is, as every list has it. */
    seconds: Math.max(spanSeconds, audioSeconds ?? 0),
    /** In the reading that the user has chosen. */
    turns,
    roster,
    clock: useMemo(() => meetingClock(cleanTurns), [cleanTurns]),
    /** When the timeline of these turns begins, in epoch milliseconds. */
    anchor: useMemo(() => timelineOriginEpochMs(segments, audioOrigin), [segments, audioOrigin]),
    audioOrigin,
    nameOf: useCallback(
      (speakerKey: string): string => roster.get(speakerKey)?.label ?? t('notes.speaker.unknown'),
      [roster, t],
    ),
  };
}

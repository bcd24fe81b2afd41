import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranscriptSegment } from '../../../shared/meetings/transcript/segmentFields.ts';
import { toTimeline } from '../../../shared/meetings/transcript/timeline.ts';
import type { TranscriptTurn } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import { type MeetingPlayer, type Stretch, usePlaybackState } from '../player/index.ts';
import { useMeetingRecordingStore } from '../recording/meetingRecordingState.ts';
import type { NoteTranscript } from './useNoteTranscript.ts';
import type { PostMeetingPass } from './usePostMeetingPass.ts';

const UNAVAILABLE_KEYS = new Map<string | null, string>([
  ['arriving', 'notes.editor.finishing'],
  ['no-audio', 'notes.transcript.audioMissing'],
  ['build-failed', 'notes.transcript.audioBuildFailed'],
]);

/**
 * Has the player learn the note's audio before the first play, since every time on the page counts from its origin.
 * A recording silences it, and adds audio.
 */
export function useNotePlayback(
  player: MeetingPlayer,
  { hasAudio, isSoundArriving }: Pick<PostMeetingPass, 'hasAudio' | 'isSoundArriving'>,
  isRecording: boolean,
  segments: readonly TranscriptSegment[],
) {
  const { t } = useTranslation();
  const phase = usePlaybackState(player, (state) => state.phase);
  const reason = usePlaybackState(player, (state) => state.reason);
  const loadedOrigin = usePlaybackState(player, (state) => state.originEpochMs);
  // It stays while the audio is loaded again, or all clocks would jump there and back
  const [audioOrigin, setAudioOrigin] = useState(loadedOrigin);
  const startedAt = useMeetingRecordingStore((live) => (isRecording ? live.recordingStartedAt : null));
  const isFirst = startedAt !== null && segments.every(({ timestamp = 0 }) => timestamp >= startedAt);
  const origin = phase === 'ready' ? loadedOrigin : (audioOrigin ?? (isFirst ? startedAt : null));
  if (origin !== audioOrigin) setAudioOrigin(origin);

  useEffect(() => {
    if (isRecording) player.invalidate();
    else if (hasAudio && phase === 'idle') void player.preload();
  }, [player, hasAudio, isRecording, phase]);

  const isUnavailable = hasAudio === false || phase === 'unavailable';
  const whyMissing = isSoundArriving ? 'arriving' : 'no-audio';
  const key = UNAVAILABLE_KEYS.get(hasAudio === false ? whyMissing : reason);
  return {
    audioOrigin,
    /** Null while it may be possible to play. */
    whyUnplayable: isUnavailable ? t(key ?? 'notes.transcript.audioUnavailable') : null,
  };
}

/** Where a turn lies in the audio, also if it was placed before the audio's origin was known. */
export function stretchOfTurn(
  { id, start, end }: TranscriptTurn,
  { segments, audioOrigin }: Pick<NoteTranscript, 'segments' | 'audioOrigin'>,
  loadedOrigin: number | null,
): Required<Stretch> {
  const line =
    loadedOrigin === audioOrigin
      ? undefined
      : toTimeline(segments, loadedOrigin).find((first) => first.id === id);
  const shift = line ? line.start - start : 0;
  return { start: start + shift, stopAt: end + shift };
}

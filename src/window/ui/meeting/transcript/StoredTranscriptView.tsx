import { type ReactNode, useRef } from 'react';
import type { TimelineSpan } from '../../../../shared/meetings/transcript/speakerStats.ts';
import type { TranscriptTurn } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import { activeTurnIndex } from '../../../../shared/meetings/view/index.ts';
import { isPlayerBusy, type MeetingPlayer, usePlaybackState } from '../../../meetings/player/index.ts';
import { SpeakerTimeline } from '../speakers/SpeakerTimeline.tsx';
import { RecordingStartedLine } from './RecordingStartedLine.tsx';
import { type TranscriptListProps, VirtualTranscriptList } from './VirtualTranscriptList.tsx';

type Passed =
  | 'rows'
  | 'roster'
  | 'handlers'
  | 'readOnly'
  | 'whyUnplayable'
  | 'search'
  | 'scrollRequest'
  | 'selectedSegmentIds'
  | 'actionsDone';

interface StoredTranscriptViewProps extends Pick<TranscriptListProps, Passed> {
  turns: readonly TranscriptTurn[];
  seconds: number;
  player: MeetingPlayer;
  /** The one whose play was asked for last. */
  pressedTurnId: string | null;
  startedAtMs: number | null;
  /** It comes from a file, not from a recording. */
  isUpload: boolean;
  /** What is being done to the transcript. */
  notices: ReactNode;
  onRequestScroll(turnId: string): void;
  onNameSpeakers(): void;
}

/** The transcript of a note that is not recording. Of the player's time, only a change of the turn reaches it. */
export function StoredTranscriptView({
  turns,
  seconds,
  player,
  pressedTurnId,
  startedAtMs,
  isUpload,
  notices,
  onRequestScroll,
  onNameSpeakers,
  ...list
}: StoredTranscriptViewProps) {
  const ref = useRef<HTMLDivElement>(null);
  const playingTurnId = usePlaybackState(player, ({ started, currentTime }) =>
    started ? turns[activeTurnIndex(turns, currentTime)]?.id : undefined,
  );
  function showSpan({ turnId, start }: TimelineSpan): void {
    onRequestScroll(turnId);
    if (player.getSnapshot().phase === 'ready') player.seek(start);
  }
  return (
    <VirtualTranscriptList
      {...list}
      live={false}
      scroller={{ ref }}
      playingTurnId={playingTurnId}
      audioPlaying={usePlaybackState(player, ({ playing }) => playing)}
      loadingTurnId={usePlaybackState(player, (state) =>
        isPlayerBusy(state) && state.requested ? pressedTurnId : null,
      )}
      header={
        <>
          {notices}
          <SpeakerTimeline
            turns={turns}
            seconds={seconds}
            roster={list.roster}
            readOnly={list.readOnly}
            onSpanClick={showSpan}
            onNameSpeakers={onNameSpeakers}
          />
          {!isUpload && <RecordingStartedLine startedAtMs={startedAtMs} />}
        </>
      }
    />
  );
}

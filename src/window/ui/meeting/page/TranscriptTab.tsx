import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranscriptTurn } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import { formatTranscriptLine, meetingStartEpochMs } from '../../../../shared/meetings/view/index.ts';
import { stretchOfTurn } from '../../../meetings/note/useNotePlayback.ts';
import { useSteadyHandlers } from '../../../useSteadyHandlers.ts';
import { Button } from '../../kit/controls/index.ts';
import { MicrophoneIcon } from '../../kit/icons/index.ts';
import { useWindowKeys } from '../../kit/keys/useWindowKeys.ts';
import { LAYER } from '../../kit/layers.ts';
import { EmptyStateCard } from '../../kit/page/index.ts';
import { TranscriptBusyBanner } from '../reprocess/TranscriptBusyBanner.tsx';
import { NameSpeakersDialog } from '../speakers/NameSpeakersDialog.tsx';
import { WorkingStrip } from '../speakers/SpeakerIdentificationPill.tsx';
import { LiveTranscriptView } from '../transcript/LiveTranscriptView.tsx';
import { StoredTranscriptView } from '../transcript/StoredTranscriptView.tsx';
import type { TurnHandlers } from '../transcript/TranscriptTurnRow.tsx';
import { ScrollingPane } from './ScrollingPane.tsx';
import { useCopyWithToast } from './useCopyWithToast.ts';
import type { MeetingNote } from './useMeetingNote.ts';

const TEXT_FIELD = 'input, textarea, select, [contenteditable="true"], [role="textbox"]';
const CONTROL =
  'button, a, [role="slider"], [role="tab"], [role="radio"], [role="checkbox"], [role="treeitem"]';

/** The space bar plays, wherever the focus has no use of its own for it. */
function usePlayKey(onPlay: (() => void) | null): void {
  useWindowKeys((event) => {
    const isIn = (selector: string) =>
      event.target instanceof Element && event.target.closest(selector) !== null;
    const isCommand = event.metaKey || event.ctrlKey;
    if (!onPlay || event.key !== ' ' || isCommand || event.altKey) return;
    if ([LAYER, TEXT_FIELD, CONTROL].some(isIn)) return;
    event.preventDefault();
    onPlay();
  });
}

/** Nothing was recorded, or nobody wrote it down. */
function NothingWritten({ page: { aftermath, pass, player, onStartRecording } }: { page: MeetingNote }) {
  const { t } = useTranslation();
  // Its words may still come
  if (aftermath !== null || pass.isRebuilding) return null;
  return (
    <EmptyStateCard
      icon={MicrophoneIcon}
      title={t(pass.hasAudio ? 'notes.editor.onlyRecordedTitle' : 'notes.editor.transcriptEmptyTitle')}
      description={t(
        pass.hasAudio ? 'notes.editor.onlyRecordedDescription' : 'notes.editor.transcriptEmptyDescription',
      )}
      className="border-0"
    >
      {pass.hasAudio ? (
        <Button onClick={() => player.toggle()}>{t('notes.transcript.play')}</Button>
      ) : (
        <Button onClick={onStartRecording}>{t('notes.editor.startRecording')}</Button>
      )}
    </EmptyStateCard>
  );
}

function NoTurns({ page }: { page: MeetingNote }) {
  return (
    <ScrollingPane>
      <TranscriptBusyBanner {...page.pass} />
      {page.contents.hasTranscript ? (
        <p dir="auto" className="turn-text mt-2 whitespace-pre-wrap">
          {page.note.transcript}
        </p>
      ) : (
        <NothingWritten page={page} />
      )}
    </ScrollingPane>
  );
}

export function TranscriptTab({ page }: { page: MeetingNote }) {
  const { transcript, player, marks, pass, whyUnplayable } = page;
  const { t } = useTranslation();
  const copy = useCopyWithToast();
  const [pressedTurnId, setPressedTurnId] = useState<string | null>(null);
  const [isNaming, setNaming] = useState(false);
  if (isNaming && !page.isEditable) setNaming(false);

  const playSample = (turn: TranscriptTurn) =>
    void player.play((origin) => stretchOfTurn(turn, transcript, origin));
  const handlers = useSteadyHandlers<TurnHandlers>({
    onPlay(turn) {
      setPressedTurnId(turn.id);
      void player.play((origin) => ({ start: stretchOfTurn(turn, transcript, origin).start }));
    },
    onPause: () => player.pause(),
    onCopy: ({ start, text }, name) =>
      copy(formatTranscriptLine(name, start, text), t('notes.transcript.turnCopied')),
    onTogglePin: marks.onTogglePin,
    onToggleAction: marks.onToggleAction,
    onToggleSelect: page.selection.toggle,
  });

  const [firstTurn] = transcript.cleanTurns;
  const canPlay = firstTurn && page.showsStored && !whyUnplayable;
  usePlayKey(canPlay ? () => (player.hasPosition ? player.toggle() : handlers.onPlay(firstTurn)) : null);

  if (page.isLive) {
    return (
      <LiveTranscriptView
        transcript={transcript}
        handlers={handlers}
        isFinishing={!page.isRecording}
        search={page.found.search}
      />
    );
  }
  if (!page.showsStored) return <NoTurns page={page} />;
  const shared = { roster: transcript.roster, player, whyUnplayable };
  return (
    <>
      <StoredTranscriptView
        {...shared}
        turns={transcript.turns}
        seconds={transcript.seconds}
        rows={marks.rows}
        actionsDone={marks.actionsDone}
        handlers={handlers}
        readOnly={!page.isEditable}
        pressedTurnId={pressedTurnId}
        startedAtMs={meetingStartEpochMs(transcript.segments, transcript.audioOrigin)}
        isUpload={page.note.note_type === 'upload'}
        search={page.found.search}
        scrollRequest={page.tabs.scrollRequest}
        selectedSegmentIds={page.selection.segmentIds}
        notices={
          page.aftermath ? (
            <WorkingStrip text={t('notes.speaker.pill.finalizing')} />
          ) : (
            <TranscriptBusyBanner {...pass} />
          )
        }
        onRequestScroll={(turnId) => page.tabs.openTurn(turnId, false)}
        onNameSpeakers={() => setNaming(true)}
      />
      <NameSpeakersDialog
        {...shared}
        open={isNaming}
        onClose={() => setNaming(false)}
        turns={transcript.cleanTurns}
        onPlayTurn={playSample}
      />
    </>
  );
}

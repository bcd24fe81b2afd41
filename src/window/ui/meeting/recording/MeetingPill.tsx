/*
 * Draws a small bar that leads back to the note being recorded, with a live level meter and a stop
 * button. Its name, level and microphone status come from the recording store, while the panel and
 * note stores decide whether it is needed at all. A click reads the recording's note and folder
 * afresh and opens them, which in turn makes the pill disappear.
 */
import { useTranslation } from 'react-i18next';
import { clamp } from '../../../../shared/clamp.ts';
import { shorten } from '../../../../shared/meetings/view/index.ts';
import { getMeetingRecordingState } from '../../../meetings/recording/meetingRecordingState.ts';
import {
  stopMeetingRecording,
  useMeetingRecordingStore,
} from '../../../meetings/recording/meetingRecordingStore.ts';
import { useNoteStore } from '../../../notes/store/index.ts';
import { openNote, usePanelStore } from '../../../panel/panelNavigation.ts';
import { StopButton } from './LiveTranscribeButton.tsx';
import { useListedName } from './useListedName.ts';
import './recording.css';

/**
 * Serves as both the React keys and the bar numbers that set each bar's share of the level.
 */
const MEETING_PILL_BARS = [0, 1, 2, 3];
const LONGEST_TITLE = 20;

/** In percent. The bars differ at one level. */
const meetingPillBarHeight = (level: number, bar: number): number =>
  clamp(Math.sqrt(level) * 180 * (0.7 + 0.3 * Math.sin(1.7 * bar)), 12, 100);

/**
 * A title of exactly 20 characters stays whole. One of 21 is cut to 19, which leaves room for the
 * ellipsis.
 */
const shortenPillTitle = (title: string): string =>
  title.length > LONGEST_TITLE ? shorten(title, LONGEST_TITLE - 1) : title;

/**
 * At level 0 the lower bound keeps each bar at 12%. At 0.04 the first comes to 25% and the second
 * to 36%. `|| undefined` removes the attribute, since React would write a plain false out as
 * data-waiting="false".
 */
function LevelBars({ isWaiting }: { isWaiting: boolean }) {
  const level = useMeetingRecordingStore((state) => state.currentMicLevel);
  return (
    <span aria-hidden="true" className="meeting-pill-bars" data-waiting={isWaiting || undefined}>
      {MEETING_PILL_BARS.map((bar) => (
        <i key={bar} style={{ height: `${Math.round(meetingPillBarHeight(level, bar))}%` }} />
      ))}
    </span>
  );
}

/**
 * Reads the state at the click, so it needs no subscription and cannot open an earlier recording's
 * note.
 */
function returnToNote(): void {
  const { recordingNoteId, recordingFolderId } = getMeetingRecordingState();
  if (recordingNoteId !== null) openNote(recordingNoteId, recordingFolderId);
}

/** Stands for the running recording while its note is not on the screen. */
export function MeetingPill() {
  const { t } = useTranslation();
  const noteId = useMeetingRecordingStore((state) => state.recordingNoteId);
  const firstTitle = useMeetingRecordingStore((state) => state.recordingNoteTitle);
  const title = useListedName(noteId, firstTitle);
  const isWaiting = useMeetingRecordingStore(
    ({ micCaptureStatus }) => micCaptureStatus === 'reconnecting' || micCaptureStatus === 'unavailable',
  );
  // Both are needed: a note can stay the active one while another view covers it. The early return
  // comes after the last hook, as hooks must run in the same order at each render.
  const showsNotes = usePanelStore(({ activeView }) => activeView === 'personal-notes');
  const isOpen = useNoteStore(({ activeNoteId }) => activeNoteId === noteId);
  if (showsNotes && isOpen) return null;
  const shown = isWaiting ? t('notes.meetingPill.waitingForMicrophone') : shortenPillTitle(title);
  return (
    <div className="meeting-pill">
      <button
        type="button"
        className="kit-focusable"
        aria-label={[shown, t('notes.meetingPill.returnToNote')].filter(Boolean).join('. ')}
        onClick={returnToNote}
      >
        <LevelBars isWaiting={isWaiting} />
        <bdi>{shown}</bdi>
      </button>
      <StopButton onStop={() => stopMeetingRecording()} />
    </div>
  );
}

/*
 * Shows a meeting's transcript while it is being recorded and while its last words are written
 * down. Finished turns become the rows of a virtual list, and words still being spoken come
 * straight from the recording store into the footer, so they can change often without the rows
 * being built again. The header holds the progress of identification, the timeline and the start
 * time. It must be rendered inside the speaker naming context, which throws when absent.
 */
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { MeetingLinesMissing } from '../../../../shared/bridge/meetingRecords.ts';
import { hasGuessedVoice, YOU_SPEAKER_KEY } from '../../../../shared/meetings/transcript/segmentFields.ts';
import { speakerColorVar } from '../../../../shared/meetings/transcript/speakerPalette.ts';
import {
  buildTranscriptRows,
  meetingStartEpochMs,
  type SpeakerRoster,
  unnamedSpeakerLabel,
} from '../../../../shared/meetings/view/index.ts';
import type { NoteTranscript } from '../../../meetings/note/useNoteTranscript.ts';
import { useMeetingRecordingStore } from '../../../meetings/recording/meetingRecordingState.ts';
import { describeMissingLines } from '../../../meetings/recording/noteRecordingOptions.ts';
import { WarningIcon } from '../../kit/icons/index.ts';
import { Callout } from '../../kit/page/index.ts';
import { useScrollFollow } from '../../kit/scrolling/useScrollFollow.ts';
import { SpeakerIdentificationPill, WorkingStrip } from '../speakers/SpeakerIdentificationPill.tsx';
import { SpeakerDot } from '../speakers/SpeakerName.tsx';
import { SpeakerTimeline } from '../speakers/SpeakerTimeline.tsx';
import { useSpeakerNaming } from '../speakers/speakerNaming.ts';
import { RecordingStartedLine } from './RecordingStartedLine.tsx';
import type { TurnHandlers } from './TranscriptTurnRow.tsx';
import { type TranscriptListProps, VirtualTranscriptList } from './VirtualTranscriptList.tsx';

/**
 * An empty text is returned as it is, and React draws nothing for it, so a silent side takes no
 * row.
 */
const PartialRow = ({ text, label, color }: { text: string; label: string; color?: string }) =>
  text && (
    <div className="turn" data-partial>
      <div className="turn-columns">
        <div className="turn-speaker">
          <span className="flex min-w-0 items-center gap-2">
            <SpeakerDot color={color} />
            <bdi className="speaker-name">{label}</bdi>
          </span>
        </div>
        <p dir="auto" className="turn-text note-caret">
          {text}
        </p>
      </div>
    </div>
  );

/** What each side is saying right now. It changes several times a second, and the list does not. */
function Partials({ roster, isGuess }: { roster: SpeakerRoster; isGuess: boolean }) {
  const { t } = useTranslation();
  // Each value has its own selector, so this component renders again only when one of them
  // changes, and the list around it is not involved.
  const mic = useMeetingRecordingStore((state) => state.micPartial);
  const system = useMeetingRecordingStore((state) => state.systemPartial);
  const speakerId = useMeetingRecordingStore((state) => state.systemPartialSpeakerId);
  const speakerName = useMeetingRecordingStore((state) => state.systemPartialSpeakerName);
  // Whoever was named on an earlier turn need not speak now
  const speaker = isGuess
    ? roster.get(`id:${speakerId}`)
    : [...roster.values()].find(({ speakerIds }) => speakerIds.includes(speakerId ?? ''));
  // The label goes from the roster's entry to the name in the store and then to a label for an
  // unnamed speaker. An empty string is passed over as well. The microphone's row needs no lookup,
  // as it is always labelled as the user.
  return (
    <>
      <PartialRow text={mic} label={t('notes.speaker.you')} color={speakerColorVar(YOU_SPEAKER_KEY)} />
      <PartialRow
        text={system}
        label={speaker?.label || speakerName || unnamedSpeakerLabel(speakerId, t)}
        color={speaker?.color}
      />
    </>
  );
}

/** For as long as nothing is written down: a notice may have been closed, and the meeting goes on. */
function MissingLines({ missing }: { missing: MeetingLinesMissing }) {
  const { t } = useTranslation();
  // The reason is optional and stands in its own bdi, so its writing direction doesn't disturb the
  // translated text.
  const { title, description, reason } = describeMissingLines(missing, t);
  return (
    <Callout icon={WarningIcon} tone="warning" title={title} className="mx-2.5 my-4">
      {description}
      {reason && <bdi className="block text-muted-foreground">{reason}</bdi>}
    </Callout>
  );
}

interface LiveTranscriptViewProps extends Pick<TranscriptListProps, 'search'> {
  transcript: NoteTranscript;
  handlers: TurnHandlers;
  /** The recording has been stopped, and its last words are still being written down. */
  isFinishing: boolean;
}

export function LiveTranscriptView({ transcript, handlers, isFinishing, search }: LiveTranscriptViewProps) {
  const { t } = useTranslation();
  // Only whether there are participants matters here; the pill gets a yes or no.
  const { participants } = useSpeakerNaming();
  // Reduced to a boolean inside the selector: the whole view renders again when speech starts or
  // ends, not with each new word of it.
  const hasPartial = useMeetingRecordingStore((state) => Boolean(state.micPartial || state.systemPartial));
  // Serves two places: the warning in the footer, and the header's hint, which must not promise a
  // conversation while lines are missing.
  const missing = useMeetingRecordingStore((state) => state.linesMissing);
  const { segments, turns, seconds, roster } = transcript;
  // The rows keep their identity until the turns change. Both the list and the scroll follower
  // receive them, so a new array on each render would look like new content.
  const rows = useMemo(() => buildTranscriptRows(turns), [turns]);
  // A single segment with a guessed voice switches the lookup for the system side: speaker s1 is
  // then sought under the roster key "id:s1" alone, and otherwise in the ids gathered under each
  // roster entry.
  const isGuess = useMemo(() => segments.some(hasGuessedVoice), [segments]);
  // The timeline gets neither a click handler nor a naming callback here, so during a recording it
  // only shows its tooltip and list. The hint that the conversation will appear needs three things
  // at once: no turns, no words being spoken and no missing lines.
  return (
    <VirtualTranscriptList
      live
      readOnly={false}
      whyUnplayable={null}
      rows={rows}
      roster={roster}
      handlers={handlers}
      search={search}
      scroller={useScrollFollow(rows)}
      footer={
        <>
          <Partials roster={roster} isGuess={isGuess} />
          {missing && <MissingLines missing={missing} />}
        </>
      }
      header={
        <>
          {isFinishing ? (
            <WorkingStrip text={t('notes.editor.lastWords')} />
          ) : (
            <SpeakerIdentificationPill hasParticipants={participants.length > 0} />
          )}
          <SpeakerTimeline turns={turns} seconds={seconds} roster={roster} />
          <RecordingStartedLine startedAtMs={meetingStartEpochMs(segments, null)} />
          {turns.length === 0 && !hasPartial && !missing && (
            <p className="pt-16 text-center text-muted-foreground text-sm">
              {t('notes.editor.conversationWillAppear')}
            </p>
          )}
        </>
      }
    />
  );
}

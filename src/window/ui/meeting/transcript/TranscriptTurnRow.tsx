import { type MouseEvent, memo } from 'react';
import { useTranslation } from 'react-i18next';
import type { MeetingAction } from '../../../../shared/bridge/noteRecords.ts';
import { formatTimecode } from '../../../../shared/meetings/transcript/timeline.ts';
import type { TranscriptTurn } from '../../../../shared/meetings/transcript/transcriptTurns.ts';
import {
  type HighlightMatch,
  type MeetingClock,
  type SpeakerRosterEntry,
  splitHighlights,
} from '../../../../shared/meetings/view/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { CheckIcon, CopyIcon } from '../../kit/icons/index.ts';
import { PlayStateGlyph } from '../speakers/PlayStateGlyph.tsx';
import { SpeakerName } from '../speakers/SpeakerName.tsx';
import { CheckboxGlyph, PinGlyph } from '../speakers/speakerControlGlyphs.tsx';

export interface TurnHandlers {
  onPlay(turn: TranscriptTurn): void;
  onPause(): void;
  onCopy(turn: TranscriptTurn, speakerName: string): void;
  onTogglePin(turn: TranscriptTurn): void;
  onToggleAction(actionId: string): void;
  onToggleSelect(turn: TranscriptTurn): void;
}

/** What is the same for every row of a list. */
export interface ListTraits {
  handlers: TurnHandlers;
  /** Still being recorded: nothing can be played, pinned or selected. */
  live: boolean;
  /** No speaker can be changed. Pins and ticks are not part of the transcript, and stay possible. */
  readOnly: boolean;
  selecting: boolean;
  whyUnplayable: string | null;
  clock: MeetingClock;
}

interface TranscriptTurnRowProps extends ListTraits {
  turn: TranscriptTurn;
  entry: SpeakerRosterEntry | undefined;
  actions: readonly MeetingAction[];
  actionsDone: ReadonlySet<string> | undefined;
  pinned: boolean;
  matches: readonly HighlightMatch[] | undefined;
  /** Its number among all matches; -1 where it is not in this turn. */
  currentMatch: number;
  /** Also while paused. */
  isPlayingTurn: boolean;
  playing: boolean;
  loading: boolean;
  selected: boolean;
  flash: boolean;
}

/** The space bar pauses next. On a button that has kept the focus it would play from here again. */
function playFrom({ detail, currentTarget }: MouseEvent<HTMLElement>, play: () => void): void {
  const isByPointer = detail > 0;
  if (isByPointer) currentTarget.blur();
  play();
}

type TimeProps = Pick<ListTraits, 'handlers' | 'live' | 'whyUnplayable' | 'clock'> & { turn: TranscriptTurn };

function StartTime({ turn, handlers, live, whyUnplayable, clock }: TimeProps) {
  const { t } = useTranslation();
  const time = formatTimecode(clock.at(turn.start));
  if (live || whyUnplayable) return <span className="turn-time">{time}</span>;
  return (
    <button
      type="button"
      className="turn-time kit-focusable"
      aria-label={t('notes.transcript.playFromAria', { time })}
      onClick={(event) => playFrom(event, () => handlers.onPlay(turn))}
    >
      {time}
    </button>
  );
}

function ActionChip({
  action,
  isDone,
  onToggle,
}: {
  action: MeetingAction;
  isDone: boolean;
  onToggle(): void;
}) {
  const { t } = useTranslation();
  return (
    <div className="turn-action" data-done={isDone || undefined}>
      {/* biome-ignore lint/a11y/useSemanticElements: it is drawn as one of the transcript's glyphs */}
      <button
        type="button"
        role="checkbox"
        aria-checked={isDone}
        aria-label={t(isDone ? 'notes.transcript.actionReopen' : 'notes.transcript.actionDone')}
        className="kit-focusable"
        onClick={onToggle}
      >
        <CheckboxGlyph size={18} checked={isDone} />
      </button>
      <p>
        <b>{t('notes.transcript.action')}</b>{' '}
        <bdi className={isDone ? 'line-through' : undefined}>{action.text}</bdi>{' '}
        {action.owner && (
          <span className="text-muted-foreground">
            · <bdi>{action.owner}</bdi>
          </span>
        )}
      </p>
    </div>
  );
}

function TurnTools({
  turn,
  entry,
  handlers,
  live,
  whyUnplayable,
  playing,
  loading,
  pinned,
}: TranscriptTurnRowProps) {
  const { t } = useTranslation();
  return (
    <div className="turn-tools">
      {!live && (
        <IconButton
          label={whyUnplayable ?? t(playing ? 'notes.transcript.pause' : 'notes.transcript.playFromHere')}
          disabled={whyUnplayable !== null}
          className="pointer-events-auto"
          onClick={(event) => (playing ? handlers.onPause() : playFrom(event, () => handlers.onPlay(turn)))}
        >
          <PlayStateGlyph loading={loading} playing={playing} />
        </IconButton>
      )}
      <IconButton
        label={t('notes.transcript.copyTurn')}
        onClick={() => handlers.onCopy(turn, entry?.label ?? t('notes.speaker.unknown'))}
      >
        <CopyIcon size={14} />
      </IconButton>
      {!live && (
        <IconButton
          label={t(pinned ? 'notes.transcript.unpin' : 'notes.transcript.pin')}
          aria-pressed={pinned}
          onClick={() => handlers.onTogglePin(turn)}
        >
          <PinGlyph size={15} filled={pinned} />
        </IconButton>
      )}
    </div>
  );
}

export const TranscriptTurnRow = memo(function TurnRow(props: TranscriptTurnRowProps) {
  const { turn, handlers, selected, currentMatch } = props;
  const { t } = useTranslation();
  const isSelectable = !props.live && !props.readOnly;
  function selectWithShift(event: MouseEvent): void {
    if (!event.shiftKey || !isSelectable) return;
    getSelection()?.removeAllRanges();
    handlers.onToggleSelect(turn);
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: it is a row of a list, not of a form
    <div
      role="group"
      // Its text follows, and would be read twice
      aria-label={`${props.entry?.label ?? t('notes.speaker.unknown')}, ${formatTimecode(props.clock.at(turn.start))}`}
      className="turn"
      data-backchannel={turn.backchannel || undefined}
      data-playhead={props.isPlayingTurn || undefined}
      data-selected={selected || undefined}
      data-flash={props.flash || undefined}
    >
      {props.selecting && isSelectable && (
        <button
          type="button"
          className="turn-select kit-focusable"
          aria-label={t('notes.transcript.selectTurn')}
          aria-pressed={selected}
          onClick={() => handlers.onToggleSelect(turn)}
        >
          {selected && <CheckIcon size={12} strokeWidth={3} />}
        </button>
      )}
      <div className="turn-columns">
        <div className="turn-speaker">
          <SpeakerName entry={props.entry} turn={turn} readOnly={props.readOnly} />
          <span className="turn-marks">
            {!turn.backchannel && <StartTime {...props} />}
            {props.pinned && (
              <PinGlyph
                filled
                size={12}
                role="img"
                aria-hidden={false}
                aria-label={t('notes.transcript.pinned')}
                className="text-accent"
              />
            )}
          </span>
          <TurnTools {...props} />
        </div>
        <div className="min-w-0">
          {/* biome-ignore lint/a11y/useKeyWithClickEvents: a shortcut for the row's own selection button */}
          <p dir="auto" className="turn-text" onClick={selectWithShift}>
            {splitHighlights(turn.text, props.matches).map(({ text, match }) =>
              match < 0 ? (
                text
              ) : (
                <mark key={match} data-match={match} data-current={match === currentMatch || undefined}>
                  {text}
                </mark>
              ),
            )}
          </p>
          {props.actions.map((action) => (
            <ActionChip
              key={action.id}
              action={action}
              isDone={props.actionsDone?.has(action.id) === true}
              onToggle={() => handlers.onToggleAction(action.id)}
            />
          ))}
        </div>
      </div>
    </div>
  );
});

export const ChapterHeaderRow = ({ title, ...time }: TimeProps & { title: string }) => (
  <div className="chapter turn-columns">
    <span className="turn-marks">
      <StartTime {...time} />
    </span>
    <h2 dir="auto">{title}</h2>
  </div>
);

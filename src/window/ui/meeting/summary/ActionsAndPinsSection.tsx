/*
 * Shows, above the summary content, a button for the action items of a meeting and a list of its
 * pinned turns. Both are derived from the transcript rows on each render, and both report a turn
 * id through the same callback, which leaves the jump itself to the caller. The section vanishes
 * when there are neither actions nor pins.
 */
import { useTranslation } from 'react-i18next';
import { formatTimecode } from '../../../../shared/meetings/transcript/timeline.ts';
import {
  firstSentence,
  openActionCount,
  type SpeakerRoster,
  shorten,
  type TranscriptRow,
} from '../../../../shared/meetings/view/index.ts';
import { Button } from '../../kit/controls/index.ts';
import { AllDoneIcon, ArrowRightIcon } from '../../kit/icons/index.ts';
import { SpeakerDot } from '../speakers/SpeakerName.tsx';
import { PinGlyph } from '../speakers/speakerControlGlyphs.tsx';

/**
 * Upper limit handed to the shortening of a pinned turn's first sentence; the row also truncates
 * by width.
 */
const EXCERPT_CHARS = 120;

interface ActionsAndPinsSectionProps {
  rows: readonly TranscriptRow[];
  roster: SpeakerRoster;
  /**
   * Ids of actions, not of turns: one turn can carry several actions that are ticked off
   * separately.
   */
  actionsDone: ReadonlySet<string>;
  onOpenTurn(turnId: string): void;
}

/** What was marked in the transcript. Each entry leads to its place there. */
export function ActionsAndPinsSection({ rows, roster, actionsDone, onOpenTurn }: ActionsAndPinsSectionProps) {
  const { t } = useTranslation();
  // Rows of other kinds carry no turn to lead to, so they are dropped before pins and actions are
  // read.
  const turnRows = rows.filter((row) => row.kind === 'turn');
  const pinned = turnRows.filter((row) => row.pinned);
  // Flattened in transcript order, each action keeping the id of its turn. A turn t1 with actions
  // a and b gives two entries that both lead to t1.
  const actions = turnRows.flatMap(({ turn, actions: own }) =>
    own.map(({ id }) => ({ id, turnId: turn.id })),
  );
  const openCount = openActionCount(actions, actionsDone);
  // The first action still open, in transcript order: with a, b and c and only a done, this is b.
  // When all are done it falls back to the first one, so the button stays and can say so. It is
  // undefined only when there are no actions.
  const nextAction = actions.find(({ id }) => !actionsDone.has(id)) ?? actions[0];
  if (!nextAction && pinned.length === 0) return null;
  return (
    <div className="mb-5 grid gap-4 border-border-subtle border-b pb-4">
      {nextAction && (
        <Button
          variant="outline"
          size="sm"
          className="justify-self-start ps-2"
          onClick={() => onOpenTurn(nextAction.turnId)}
        >
          <AllDoneIcon size={14} />
          <span className="kit-eyebrow">{t('notes.transcript.actionsHeading')}</span>{' '}
          {openCount > 0
            ? t('notes.transcript.openActions', { count: openCount })
            : t('notes.transcript.allActionsDone')}
          <ArrowRightIcon size={13} className="rtl:-scale-x-100" />
        </Button>
      )}
      {pinned.length > 0 && (
        <section aria-label={t('notes.transcript.pinnedMoments')} className="-mx-2.5 min-w-0 text-[13px]">
          <h2 className="kit-eyebrow mb-1 px-2.5">{t('notes.transcript.pinnedMoments')}</h2>
          {pinned.map(({ turn }) => (
            <button key={turn.id} type="button" className="person-row" onClick={() => onOpenTurn(turn.id)}>
              <PinGlyph filled size={13} className="flex-none text-accent" />
              <span className="me-1 text-muted-foreground text-xs tabular-nums">
                {formatTimecode(turn.start)}
              </span>
              <SpeakerDot color={roster.get(turn.speakerKey)?.color} />
              <bdi className="speaker-name max-w-32 flex-none">
                {roster.get(turn.speakerKey)?.label ?? t('notes.speaker.unknown')}
              </bdi>
              <bdi className="truncate text-muted-foreground">
                {shorten(firstSentence(turn.text), EXCERPT_CHARS)}
              </bdi>
            </button>
          ))}
        </section>
      )}
    </div>
  );
}

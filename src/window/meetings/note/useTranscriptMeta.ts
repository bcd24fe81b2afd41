import { useMemo } from 'react';
import type { MeetingInsights, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import type { TranscriptTurn } from '../../../shared/meetings/transcript/transcriptTurns.ts';
import {
  actionsByTurn,
  anchorPatch,
  anchorShiftSeconds,
  buildTranscriptRows,
  chaptersByTurn,
  keepTicks,
  mergeMetaPatch,
  parseTranscriptMeta,
  pinsByTurn,
  type TranscriptMetaPatch,
  togglePin,
} from '../../../shared/meetings/view/index.ts';
import { bridge } from '../../bridge/index.ts';
import type { NoteTranscript } from './useNoteTranscript.ts';
import { useRefusalToast } from './useRefusalToast.ts';
import { useStandIn } from './useStandIn.ts';

export type TranscriptMarks = ReturnType<typeof useTranscriptMeta>;

/** The chapters, actions and pins of a transcript, on the turns that they belong to. */
export function useTranscriptMeta(
  { id: noteId, transcript_meta: storedText }: Pick<NoteItem, 'id' | 'transcript_meta'>,
  { turns, anchor }: Pick<NoteTranscript, 'turns' | 'anchor'>,
) {
  const refuse = useRefusalToast();
  const shown = useStandIn(
    storedText,
    useMemo(() => parseTranscriptMeta(storedText), [storedText]),
  );
  const meta = shown.value;
  const shift = anchorShiftSeconds(meta.timelineAnchor, anchor);
  const rows = useMemo(
    () =>
      buildTranscriptRows(
        turns,
        chaptersByTurn(meta.insights?.chapters ?? [], turns, shift),
        actionsByTurn(meta.insights?.actions ?? [], turns, shift),
        pinsByTurn(meta.pins ?? [], turns, shift),
      ),
    [turns, meta.insights, meta.pins, shift],
  );
  const actionsDone = useMemo(() => new Set(meta.actionsDone), [meta.actionsDone]);

  async function send(patch: TranscriptMetaPatch): Promise<void> {
    const answer = await bridge.updateNoteTranscriptMeta(noteId, patch).catch(() => null);
    if (answer?.success) return;
    shown.drop();
    refuse('notes.transcript.saveFailed');
  }

  function write(patch: TranscriptMetaPatch): void {
    shown.show(mergeMetaPatch(meta, patch));
    void send(patch);
  }

  return {
    rows,
    insights: meta.insights,
    actionsDone,
    /** What to add to a stored time. */
    shift,
    onTogglePin(turn: TranscriptTurn): void {
      // The pins are moved by the shift because the same patch carries what `anchorPatch` gives
      // for the current anchor. Times and anchor have to change together, or the next shift would
      // be applied to the wrong base.
      const pins = togglePin(meta.pins ?? [], turn, turns, shift).map((pin) => pin + shift);
      write({ ...anchorPatch(meta, anchor), pins });
    },
    onToggleAction(actionId: string): void {
      const others = [...actionsDone].filter((id) => id !== actionId);
      write({ actionsDone: actionsDone.has(actionId) ? others : [...others, actionId] });
    },
    /** They may come minutes later, when this page is gone and another has pinned more. */
    async saveInsights(insights: MeetingInsights): Promise<void> {
      // Read again rather than taken from `meta`, which is as old as the render that made this
      // function.
      const note = await bridge.getNote(noteId);
      const before = parseTranscriptMeta(note?.transcript_meta);
      const moved = anchorPatch(before, anchor);
      const actionsDone = keepTicks(insights.actions, mergeMetaPatch(before, moved));
      await send({ ...moved, insights, ...(actionsDone.length > 0 && { actionsDone }) });
    },
  };
}

import type { LabelOpenAction } from '../../shared/bridge/labelRecords.ts';
import { fieldsOf, isNumber, parseJson, recordsOf, textOf } from '../../shared/looseJson.ts';
import { parseTranscriptMeta } from '../../shared/meetings/view/transcriptMeta.ts';

interface MetaCounts {
  chapters: number;
  openActions: number;
  pins: number;
  hasInsights: boolean;
  /** The open ones. */
  actions: LabelOpenAction[];
}

/** An id may have been stored as a number, which is ticked off as text. */
function validActions(stored: string): LabelOpenAction[] {
  const { actions } = fieldsOf(fieldsOf(parseJson(stored)).insights);
  return recordsOf(actions).flatMap(({ id, text, start, owner }) =>
    id && text && isNumber(start)
      ? [{ id: String(id), text: String(text), start, owner: textOf(owner).trim() || null }]
      : [],
  );
}

/** What a note's transcript meta holds, as the meeting's own page would count it. */
export function metaCounts(stored: string | null | undefined): MetaCounts {
  const { insights, pins = [], actionsDone = [] } = parseTranscriptMeta(stored);
  const actions =
    insights && stored ? validActions(stored).filter(({ id }) => !actionsDone.includes(id)) : [];
  return {
    chapters: insights?.chapters.length ?? 0,
    openActions: actions.length,
    pins: pins.length,
    hasInsights: insights !== undefined,
    actions,
  };
}

import type {
  LabelColor,
  LabelFailure,
  LabelLinkState,
  LabelReason,
  LabelSignal,
} from '../../../shared/bridge/labelRecords.ts';
import { DEFAULT_LABEL_COLOR, isLabelColor } from '../../../shared/labels/labelColors.ts';
import { isRecord, listOf, parseJson } from '../../../shared/looseJson.ts';

/** A row as it is stored: its reason is JSON text. */
export type WithStoredReason<Row> = Omit<Row, 'reason'> & { reason: string | null };

/** Of a link named `link`. Few notes lie in the trash, and an index knows them: no note is read for this. */
export const ON_LIVE_NOTE = 'link.note_id NOT IN (SELECT id FROM notes WHERE deleted_at IS NOT NULL)';

const LINK_STATES: readonly LabelLinkState[] = ['applied', 'suggested', 'rejected'];
export const isLinkState = (state: unknown): state is LabelLinkState =>
  LINK_STATES.some((known) => known === state);

export const refusal = (error: LabelFailure) => ({ success: false, error });

export const readColor = (stored: string): LabelColor =>
  isLabelColor(stored) ? stored : DEFAULT_LABEL_COLOR;

export function readReason(stored: string | null): LabelReason | null {
  const reason = stored === null ? null : parseJson(stored);
  if (!isRecord(reason)) return null;
  return {
    origin: reason.origin === 'calendar' ? 'calendar' : 'classifier',
    signals: listOf(reason.signals).filter((signal): signal is LabelSignal => isRecord(signal)),
  };
}

export const originOf = (stored: string | null): LabelReason['origin'] =>
  readReason(stored)?.origin ?? 'classifier';

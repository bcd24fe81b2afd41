import { create } from 'zustand';
import { fieldsOf, parseJson, textOf } from '../../shared/looseJson.ts';
import { readPreference, removePreference, writePreference } from '../preferences.ts';

const KEY = 'voicesLastDecision';
const KINDS = ['apply', 'skip', 'split'] as const;

/** A write of the Voices page, as the service knows it. */
export interface VoiceDecision {
  kind: (typeof KINDS)[number];
  id: number;
  /** The card that it was made on. */
  focusId: string;
  /** Of a naming: who was named, and where. */
  name?: string;
  noteIds?: number[];
}

function readStored(): VoiceDecision | null {
  const { id, focusId, name, noteIds, ...stored } = fieldsOf(parseJson(readPreference(KEY) ?? ''));
  const kind = KINDS.find((known) => known === stored.kind);
  if (!kind || typeof id !== 'number') return null;
  const notes = Array.isArray(noteIds) ? noteIds.map(Number) : [];
  return { kind, id, focusId: textOf(focusId), name: textOf(name), noteIds: notes };
}

/** It outlives its toast and the application: a wrong name is often noticed days later. */
export const useLastDecision = create<VoiceDecision | null>()(readStored);

export function keepLastDecision(decision: VoiceDecision | null): void {
  if (decision) writePreference(KEY, JSON.stringify(decision));
  else removePreference(KEY);
  useLastDecision.setState(decision, true);
}

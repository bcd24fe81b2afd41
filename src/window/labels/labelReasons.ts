/*
 * Puts the clues behind a suggested label into translated sentences. Both the reason for a
 * suggestion and what a label has learned go through one function, which falls back to the bare
 * label of the clue when there is no sentence for its kind.
 */
import type { LabelSignal } from '../../shared/bridge/labelRecords.ts';
import type { Translate } from '../../shared/translate.ts';

/** For each kind of clue: why it suggests a label, and what a label has learned from it. */
const SENTENCES: Partial<Record<string, { reason: string; learned?: string }>> = {
  domain: { reason: 'labels.reasons.domain', learned: 'labels.learned.domain' },
  email: { reason: 'labels.reasons.email' },
  speaker: { reason: 'labels.reasons.speaker', learned: 'labels.learned.speaker' },
  title: { reason: 'labels.reasons.title', learned: 'labels.learned.title' },
  word: { reason: 'labels.reasons.word', learned: 'labels.learned.word' },
  app: { reason: 'labels.reasons.app', learned: 'labels.learned.app' },
  topic: { reason: 'labels.reasons.topic', learned: 'labels.learned.topic' },
};

/**
 * The label is passed under the name of its kind too, so a sentence about a domain can use a
 * "domain" placeholder. A missing count is taken as 1, but as 0 for a topic.
 */
function say(key: string | undefined, { kind, label, count }: LabelSignal, t: Translate): string {
  return key ? t(key, { [kind]: label, name: label, count: count ?? (kind === 'topic' ? 0 : 1) }) : label;
}

export const reasonText = (signal: LabelSignal, t: Translate): string =>
  say(SENTENCES[signal.kind]?.reason, signal, t);

export const learnedSignalText = (signal: LabelSignal, t: Translate): string =>
  say(SENTENCES[signal.kind]?.learned, signal, t);

export const formatReasonList = (signals: readonly LabelSignal[], t: Translate, most = 3): string =>
  signals
    .slice(0, most)
    .map((signal) => reasonText(signal, t))
    .join(' · ');

/**
 * Zero is a valid number here, so the types are checked and not the truth of the values.
 */
export const evidenceText = ({ pos, n }: LabelSignal, label: string, t: Translate): string | null =>
  typeof pos === 'number' && typeof n === 'number' ? t('labels.reasons.evidence', { pos, n, label }) : null;

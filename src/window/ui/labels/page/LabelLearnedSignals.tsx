/*
 * Shows what a label has learned from its notes, as a row of toggle buttons, and whether it may
 * apply itself on its own. The panel asks the bridge to explain the label and draws nothing until
 * an answer is there. Its buttons hold no state: a click sends the opposite of the excluded flag
 * they were given, and their look follows the signal passed in.
 */
import { useCallback } from 'react';
import { useTranslation } from 'react-i18next';
import type { LabelExplanation, LabelItem, LabelSignal } from '../../../../shared/bridge/labelRecords.ts';
import type { Translate } from '../../../../shared/translate.ts';
import { bridge } from '../../../bridge/index.ts';
import { learnedSignalText } from '../../../labels/labelReasons.ts';
import { useLabelSettings } from '../../../labels/labelStore.ts';
import { useLabelAnswer } from '../../../labels/useLabelAnswer.ts';
import { useLabelWrites } from '../../../labels/useLabelWrites.ts';
import { labelColorStyle } from '../LabelChip.tsx';

/**
 * The off text wins over the rest, so the other two are reached only while automatic applying is
 * allowed. With minExamples 5 and examples 3, a label that cannot apply itself yet gets the "soon"
 * text with count 5 and current 3.
 */
function autoApplyText(
  isAllowed: boolean,
  { canAutoApply, examples, minExamples }: LabelExplanation,
  t: Translate,
) {
  if (!isAllowed) return t('labels.view.autoOff');
  return canAutoApply
    ? t('labels.view.autoOn')
    : t('labels.view.autoSoon', { count: minExamples, current: examples });
}

/**
 * Pressed means that the signal counts, so aria-pressed is the reverse of excluded. Clicking a
 * signal with excluded false sends true, and its text is struck through once the signal comes back
 * with that flag.
 */
function SignalSwitch({ label, signal }: { label: LabelItem; signal: LabelSignal }) {
  const { t } = useTranslation();
  const { save } = useLabelWrites();
  const { feature, excluded, pos, n } = signal;
  return (
    <button
      type="button"
      aria-pressed={!excluded}
      title={t(excluded ? 'labels.view.signalOffTitle' : 'labels.view.signalOnTitle')}
      data-kind={excluded ? 'suggested' : 'applied'}
      className="label-chip kit-focusable max-w-72"
      style={labelColorStyle(label.color)}
      onClick={() => save(bridge.setLabelFeatureExcluded(label.id, feature, !excluded))}
    >
      <bdi className={excluded ? 'truncate line-through' : 'truncate'}>{learnedSignalText(signal, t)}</bdi>
      <span dir="ltr" className="font-normal tabular-nums">
        {t('labels.view.signalCount', { pos, n })}
      </span>
    </button>
  );
}

/** The clues that a label goes by. The user can switch each of them off. */
export function LabelLearnedSignals({ label }: { label: LabelItem }) {
  const { t } = useTranslation();
  const { autoApply } = useLabelSettings();
  const { id, name } = label;
  // The callback keeps its identity until the id changes, so a render alone does not hand the hook
  // a new question.
  const [explanation] = useLabelAnswer(useCallback(() => bridge.explainLabel(id), [id]));
  if (!explanation) return null;
  // Without signals, examples picks the text: 0 means nothing to learn from, a higher number that
  // there are notes but no clues yet.
  const { signals, examples } = explanation;
  return (
    <section className="mt-4 grid w-full grid-cols-1 gap-2 rounded-xl border border-border-subtle bg-surface-1 px-4 py-3.5">
      <h2 className="kit-eyebrow">{t('labels.view.learnsFrom')}</h2>
      {signals.length === 0 ? (
        <p>{t(examples === 0 ? 'labels.view.learnsNothing' : 'labels.view.learnsSoon', { name })}</p>
      ) : (
        <ul className="flex flex-wrap gap-1.5">
          {signals.map((signal) => (
            <li key={signal.feature} className="flex min-w-0">
              <SignalSwitch label={label} signal={signal} />
            </li>
          ))}
        </ul>
      )}
      <div className="text-muted-foreground text-xs leading-5">
        {signals.length > 0 && <p>{t('labels.view.toggleHelp')}</p>}
        <p>{autoApplyText(label.auto_apply && autoApply, explanation, t)}</p>
      </div>
    </section>
  );
}

/*
 * Supplies the pieces shared by the import row and the import dialog: the bound texts, the
 * progress bars and the folding list of items. `useImportTexts` is the base, tying the text
 * functions to the current language, and the queue bar and the list draw on it.
 */
import { useTranslation } from 'react-i18next';
import type { MacWhisperItemSummary } from '../../../../shared/bridge/importRecords.ts';
import type { ReprocessQueueStatus } from '../../../../shared/bridge/postMeetingRecords.ts';
import { importTexts, type Step } from '../../../macWhisper/importTexts.ts';
import { useUiLocale } from '../../../settings/index.ts';
import { Progress } from '../../kit/controls/index.ts';
import { formatShortDate } from '../../kit/dates/dateFormatting.ts';

export function useImportTexts() {
  const { t } = useTranslation();
  const locale = useUiLocale();
  return { t, locale, ...importTexts(t, locale) };
}

/**
 * The step's text serves both as the visible line and as the accessible name of the bar.
 */
export const StepProgress = ({ text, percent }: Step) => (
  <div className="grid grid-cols-1 gap-2">
    <Progress aria-label={text} value={percent} />
    <p className="kit-note truncate tabular-nums">{text}</p>
  </div>
);

/** The passes of the whole application, also those after ordinary meetings. */
export function QueueProgress({ queue }: { queue: ReprocessQueueStatus }) {
  // The title of the current item is added after a dot. Without one, `filter` removes the gap, so
  // no separator is left hanging.
  const { text, percent } = useImportTexts().queueStep(queue);
  return <StepProgress text={[text, queue.current?.title].filter(Boolean).join(' · ')} percent={percent} />;
}

interface ImportItemListProps {
  title: string;
  /**
   * `reason` is the last part of a translation key, not a text to show as it is.
   */
  items?: ReadonlyArray<MacWhisperItemSummary & { reason: string }>;
}

export function ImportItemList({ title, items = [] }: ImportItemListProps) {
  const { t, locale, number } = useImportTexts();
  // Lets callers pass an empty or absent list without a check of their own.
  if (items.length === 0) return null;
  return (
    <details className="text-xs">
      <summary className="kit-focusable rounded-sm py-1 font-medium">
        {title} · {number(items.length)}
      </summary>
      <ul className="kit-scroll max-h-40">
        {items.map(({ key, title: name, startedAt, reason }) => (
          <li key={key} className="flex justify-between gap-4 py-1">
            <span className="truncate">
              <bdi>{name || t('integrations.macWhisper.untitled')}</bdi>
              {startedAt && ` · ${formatShortDate(startedAt, locale)}`}
            </span>
            <span className="flex-none text-muted-foreground">
              {t([`integrations.macWhisper.reason.${reason}`, 'integrations.macWhisper.reason.failed'])}
            </span>
          </li>
        ))}
      </ul>
    </details>
  );
}

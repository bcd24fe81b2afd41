/*
 * Turns the raw figures of a library scan, an import and a processing queue into translated text
 * and percentages for display. `importTexts` binds the language once, and its members share
 * `number` and `estimate`, so counts and times look the same throughout. Both progress functions
 * return a `Step`, which lets one display serve either phase of the work.
 */
import type { MacWhisperImportProgress, MacWhisperScanResult } from '../../shared/bridge/importRecords.ts';
import type { ReprocessQueueStatus } from '../../shared/bridge/postMeetingRecords.ts';
import { formatCount, formatDurationShort } from '../../shared/home/index.ts';
import type { Translate } from '../../shared/translate.ts';
import { meetingDateRange } from '../voices/voiceTexts.ts';

export interface Step {
  text: string;
  percent: number;
}

/**
 * The divisor is at least 1, so a total of 0 gives 0 and not NaN; 3 of 12 gives 25.
 */
const percentOf = (done: number, total: number) => (done / Math.max(1, total)) * 100;

/** What the import of a library says about itself, in one language. */
export function importTexts(t: Translate, locale: string) {
  // A missing count is written as zero.
  const number = (value = 0) => formatCount(value, locale);
  // Never tells less than a minute: 20 seconds count as 60, passed on as 60000 milliseconds.
  const estimate = (seconds: number) => formatDurationShort(Math.max(seconds, 60) * 1000, t, locale);

  return {
    number,

    /** Null for a library that can be read. */
    trouble({ installed, error }: MacWhisperScanResult): string | null {
      if (!installed) return t('integrations.macWhisper.notInstalled');
      return error ? t('integrations.macWhisper.unreadable') : null;
    },

    importStep({ phase, calendar, done = 0, total = 0 }: MacWhisperImportProgress): Step {
      // The calendar phase has counts of its own. Until they are there, the loading text below is
      // used.
      if (phase === 'calendar' && calendar) {
        const values = { done: number(calendar.done), total: number(calendar.total) };
        const text = t('integrations.macWhisper.progress.calendar', values);
        return { text, percent: percentOf(calendar.done, calendar.total) };
      }
      // The text names the item in work and the bar what is finished: with 4 of 10 done it says 5
      // of 10 at 40 percent. The cap keeps the last step from reading 11 of 10.
      const text =
        phase === 'importing'
          ? t('integrations.macWhisper.importing', {
              done: number(Math.min(done + 1, total)),
              total: number(total),
            })
          : t('integrations.macWhisper.preview.loading');
      return { text, percent: percentOf(done, total) };
    },

    // Skipped and failed items count as finished, or the bar would not reach its end. With 3 done,
    // 1 skipped, 1 failed and one current of 10, the text says 6 of 10 and the bar stands at 50
    // percent. The place is at least 1, even before anything starts.
    queueStep({ done, skipped, failed, total, current, etaSeconds }: ReprocessQueueStatus): Step {
      const finished = done + skipped + failed;
      const place = Math.max(1, finished + (current ? 1 : 0));
      const parts = [
        t('integrations.macWhisper.processing', { current: number(place), total: number(total) }),
      ];
      // Without a positive estimate, the time left is not mentioned.
      if (etaSeconds > 0) parts.push(t('integrations.macWhisper.timeLeft', { time: estimate(etaSeconds) }));
      return { text: parts.join(' · '), percent: percentOf(finished, total) };
    },

    // The keys of `values` serve twice: their order is the order of the rows, and each completes
    // the translation key of its label. Renaming one therefore needs the same change in the
    // translations.
    previewRows(preview: MacWhisperScanResult): Array<{ label: string; value: string }> {
      const { counts, range, toImportHours, estimatedProcessingMinutes = 0 } = preview;
      // Zero or a missing count stays falsy and so loses its row below, while counts that go
      // straight through `number` are written out even at zero.
      const unlessNone = (count?: number) => count && number(count);
      const values = {
        meetings: number(counts?.meetings),
        voiceMemos: number(counts?.voiceMemos),
        files: number(counts?.files),
        missingAudio: unlessNone(counts?.meetingsMissingAudio),
        duplicates: number(counts?.duplicates),
        alreadyInOrvane: number(counts?.alreadyInOrvane),
        alreadyImported: unlessNone(counts?.alreadyImported),
        dates: range && meetingDateRange(range.from, range.to, locale, t),
        audio: t('integrations.macWhisper.preview.hours', { hours: number(toImportHours) }),
        processingTime: t('integrations.macWhisper.preview.about', {
          time: estimate(estimatedProcessingMinutes * 60),
        }),
        toImport: number(counts?.toImport),
      };
      // An empty list from `flatMap` removes the row, as happens to the dates when the scan has no
      // range.
      return Object.entries(values).flatMap(([row, value]) =>
        value ? { label: t(`integrations.macWhisper.preview.${row}`), value } : [],
      );
    },
  };
}

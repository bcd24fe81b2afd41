/*
 * Lays out the Insights page: tabs choose a range, the hook loads the digest for it, and the
 * figures are spread over the summary, the book line and the cards. The chosen range is kept in
 * local storage. While another range loads, the page can go on showing the digest it has, dimmed
 * and marked as busy. A loading sign or an error with a retry button appears only when there is no
 * digest at all.
 */
import { useTranslation } from 'react-i18next';
import type { InsightsDigest, InsightsRange } from '../../../../shared/bridge/home.ts';
import {
  insightsSummarySentences,
  startSentence,
  weekStartFromLocale,
} from '../../../../shared/home/index.ts';
import { bridge } from '../../../bridge/index.ts';
import { useInsightsDigest } from '../../../home/useDigest.ts';
import { useLocalStorage, useSettingsStore, useUiLocale } from '../../../settings/index.ts';
import { Button, Tabs, TabsContent, TabsList, TabsTrigger } from '../../kit/controls/index.ts';
import { ErrorIcon, LockIcon } from '../../kit/icons/index.ts';
import { Callout, EmptyStateCard, PAGE_COLUMN, PAGE_PADDING, PageHeader } from '../../kit/page/index.ts';
import { DigestSentences } from '../DigestSentences.tsx';
import { Loading } from '../Loading.tsx';
import { BookProgressLine } from './BookProgressLine.tsx';
import { MeetingsCard } from './MeetingsCard.tsx';
import { PeopleCard } from './PeopleCard.tsx';
import { RhythmCard } from './RhythmCard.tsx';
import { TalkCard } from './TalkCard.tsx';
import { WordsCard } from './WordsCard.tsx';

/**
 * Serves both as the order of the tabs and as the list against which a stored range is checked.
 */
const RANGES: readonly InsightsRange[] = ['week', 'month', 'year'];
/**
 * Looked up by range for the tab, the page title and the sentence for a quiet period, so a new
 * range needs an entry here as well as in `RANGES`.
 */
const TEXTS = {
  week: { tab: 'insights.range.week', title: 'insights.title.week', quiet: 'insights.summary.quiet.week' },
  month: {
    tab: 'insights.range.month',
    title: 'insights.title.month',
    quiet: 'insights.summary.quiet.month',
  },
  year: { tab: 'insights.range.year', title: 'insights.title.year', quiet: 'insights.summary.quiet.year' },
};

/** A card whose neighbour has nothing to show takes the whole row. */
const CARD_ROW = 'grid @3xl:grid-cols-[1.4fr_1fr] grid-cols-1 gap-5 *:only:col-span-full empty:hidden';

/**
 * Takes its texts from `digest.range`, not from the chosen tab, so words and figures still belong
 * together while another range is loading.
 */
function Figures({ digest }: { digest: InsightsDigest }) {
  const typingWpm = useSettingsStore(({ typingWordsPerMinute }) => typingWordsPerMinute);
  const sentences = insightsSummarySentences(digest, typingWpm);
  // The summary decides for the whole page: without a sentence there is only the quiet text, and
  // no card gets the chance to draw.
  if (sentences.length === 0)
    return <DigestSentences sentences={[{ key: TEXTS[digest.range].quiet, values: {} }]} />;
  // Every card returns null when it has nothing to show. The row classes rely on that: a lone card
  // spans the row, and a row without cards disappears.
  return (
    <>
      <DigestSentences sentences={sentences} />
      <BookProgressLine days={digest.days} />
      <div className="space-y-5">
        <div className={CARD_ROW}>
          <RhythmCard rhythm={digest.rhythm} />
          <TalkCard digest={digest} typingWpm={typingWpm} />
        </div>
        <div className={CARD_ROW}>
          <PeopleCard people={digest.people} />
          <WordsCard newWords={digest.newWords} corrections={digest.corrections} />
        </div>
        <MeetingsCard meetings={digest.meetings} />
      </div>
    </>
  );
}

/**
 * Has no props because the chosen value and its change handler sit on the `Tabs` around it, so it
 * must be drawn inside them.
 */
function RangeTabs() {
  const { t } = useTranslation();
  return (
    <div className="flex flex-col items-end gap-2">
      <TabsList aria-label={t('insights.range.label')}>
        {RANGES.map((range) => (
          <TabsTrigger key={range} value={range}>
            {t(TEXTS[range].tab)}
          </TabsTrigger>
        ))}
      </TabsList>
      <p className="flex items-center gap-1.5 kit-note">
        <LockIcon size={12} />
        {t(bridge.getPlatform() === 'darwin' ? 'insights.localMac' : 'insights.local')}
      </p>
    </div>
  );
}

export function InsightsView() {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const [stored, store] = useLocalStorage<string>('insightsRange', 'month');
  // Local storage can hold any string, so a value that is not a known range, such as "decade",
  // falls back to the month.
  const range = RANGES.find((known) => known === stored) ?? 'month';
  // The digest may still be that of the former range, which is why the page compares
  // `digest.range` with `range` before it shows the figures as current. The error card needs an
  // empty digest, so the hook has to let go of the former one when a load fails.
  const { digest, failed, reload } = useInsightsDigest(range, weekStartFromLocale(locale));
  // With retention switched off the page only adds a warning; figures that the digest holds are
  // still shown.
  const isCounting = useSettingsStore(({ dataRetentionEnabled }) => dataRetentionEnabled);
  const now = new Date();
  // A month name can begin with a small letter in some languages, so it is prepared for the start
  // of a sentence. Month and year are those of today and are passed for each range, whichever of
  // them its title uses.
  const month = startSentence(now.toLocaleDateString(locale, { month: 'long' }), locale);
  // A single `TabsContent` takes the value of the chosen range, so the same panel is kept from tab
  // to tab and the former figures can stay in it, dimmed.
  return (
    <Tabs value={range} onValueChange={store} className={`${PAGE_COLUMN} ${PAGE_PADDING} @container`}>
      <PageHeader
        className="flex-wrap"
        eyebrow={t('sidebar.insights')}
        title={t(TEXTS[range].title, { month, year: String(now.getFullYear()) })}
        actions={<RangeTabs />}
      />
      <TabsContent value={range} className="mt-0 space-y-7">
        {!isCounting && (
          <Callout tone="warning" className="mt-5">
            {t('insights.dataRetentionDisabled')}
          </Callout>
        )}
        {digest && (
          <div
            aria-busy={digest.range !== range}
            className="space-y-7 transition-opacity aria-busy:opacity-50 aria-busy:delay-200"
          >
            <Figures digest={digest} />
          </div>
        )}
        {!digest && !failed && <Loading />}
        {!digest && failed && (
          <EmptyStateCard icon={ErrorIcon} description={t('insights.loadError')} className="mt-7">
            <Button variant="outline" size="sm" onClick={reload}>
              {t('common.retry')}
            </Button>
          </EmptyStateCard>
        )}
        <p className="kit-note">{t('insights.onDevicePrivacy')}</p>
      </TabsContent>
    </Tabs>
  );
}

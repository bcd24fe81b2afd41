/*
 * Puts the home page together from a digest, the transcription history and a clock that is shared
 * by the sections. HomePage owns the clock, the number of notes to fetch and the feed choices, and
 * hands them down, so the ribbon, the feed and the upcoming events agree on the time and on the
 * notes they know. While the first data is on its way everything below the heading is kept
 * invisible for a short time, then shown with whatever has arrived. The two callouts read their
 * own stores and remove themselves when they have nothing to ask.
 */
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  buildDayTimeline,
  buildHomeSummary,
  sumDailyStats,
  weekStartFromLocale,
} from '../../../../shared/home/index.ts';
import { localDateKey } from '../../../../shared/insights/analytics.ts';
import { useTranscriptionHistory } from '../../../home/transcriptionHistoryStore.ts';
import { useHomeDigest } from '../../../home/useDigest.ts';
import { useNow } from '../../../home/useNow.ts';
import { totalSuggestions, useLabels } from '../../../labels/labelStore.ts';
import { homeDone, openNote, openSettings, reviewLabels } from '../../../panel/panelNavigation.ts';
import { readFlag, writePreference } from '../../../preferences.ts';
import { useSettingsStore, useUiLocale } from '../../../settings/index.ts';
import { waitForVisualFrames } from '../../../waitForVisualFrames.ts';
import { classNames } from '../../kit/classNames.ts';
import { Button } from '../../kit/controls/index.ts';
import { formatDate } from '../../kit/dates/dateFormatting.ts';
import { SparklesIcon, TagIcon } from '../../kit/icons/index.ts';
import { Callout, PAGE_COLUMN, PAGE_PADDING, PageHeader } from '../../kit/page/index.ts';
import { useDelayedFlag } from '../../kit/useDelayedFlag.ts';
import { VoicesPrompt } from '../../views/voices/VoicesPrompt.tsx';
import { DigestSentences } from '../DigestSentences.tsx';
import { DayRibbon } from './DayRibbon.tsx';
import { HistorySection } from './HistorySection.tsx';
import { UpcomingSection } from './UpcomingSection.tsx';
import { useFeedChoices } from './useFeedChoices.ts';
import { WeekCard } from './WeekCard.tsx';

const CLOCK_PERIOD_MS = 30_000;
const HOLD_BACK_MS = 500;
const NOTES_PAGE = 20;
const CLEANUP_DISMISSED = 'aiCTADismissed';

/**
 * Takes the hour from 0 to 23 and returns a translation key. Hours 5 to 11 are morning, 12 to 17
 * afternoon, and the rest evening, so 4 still gets the evening greeting and 5 the morning one.
 */
function greetingAt(hour: number): string {
  if (hour < 5 || hour >= 18) return 'home.greeting.evening';
  return hour < 12 ? 'home.greeting.morning' : 'home.greeting.afternoon';
}

function CleanupCallout() {
  const { t } = useTranslation();
  // Read once, when the callout mounts. Later changes come from dismiss, which has to do both: the
  // preference keeps the callout away next time, the state takes it away now.
  const [dismissed, setDismissed] = useState(() => readFlag(CLEANUP_DISMISSED));
  const isOn = useSettingsStore(({ useCleanupModel }) => useCleanupModel);
  // Turning the model on hides the callout without marking it as dismissed, so it returns if the
  // model is turned off again.
  if (isOn || dismissed) return null;
  const dismiss = () => {
    writePreference(CLEANUP_DISMISSED, true);
    setDismissed(true);
  };
  const enable = (
    <Button variant="outline" size="sm" onClick={() => openSettings('intelligence')}>
      {t('controlPanel.aiCta.enable')}
    </Button>
  );
  return (
    <Callout
      icon={SparklesIcon}
      title={t('controlPanel.aiCta.title')}
      actions={enable}
      dismissLabel={t('common.close')}
      onDismiss={dismiss}
    >
      {t('controlPanel.aiCta.description')}
    </Callout>
  );
}

function ReviewCallout() {
  const { t } = useTranslation();
  // There is no way to dismiss this one. It goes when the count of suggestions falls to zero.
  const count = totalSuggestions(useLabels());
  if (count === 0) return null;
  const review = (
    <Button variant="outline" size="sm" onClick={() => reviewLabels()}>
      {t('labels.home.review')}
    </Button>
  );
  return (
    <Callout icon={TagIcon} title={t('labels.home.title', { count })} actions={review}>
      {t('labels.home.description')}
    </Callout>
  );
}

export function HomePage() {
  const { t } = useTranslation();
  const locale = useUiLocale();
  const now = useNow(CLOCK_PERIOD_MS);
  const choices = useFeedChoices();
  // A total and not an offset: each request for more raises it by a page, from 20 to 40 to 60.
  const [notesLimit, setNotesLimit] = useState(NOTES_PAGE);
  // Of the clock only the day key goes in, so ticks within one day leave the arguments as they
  // are, while a new day asks for a new digest.
  const { digest, isLoading } = useHomeDigest(weekStartFromLocale(locale), notesLimit, localDateKey(now));
  const typingWpm = useSettingsStore(({ typingWordsPerMinute }) => typingWordsPerMinute);
  const callsOnly = useSettingsStore(({ notifyCalendarCallsOnly }) => notifyCalendarCallsOnly);
  const hasHistory = useTranscriptionHistory(({ transcriptions }) => transcriptions.length > 0);

  // Both sources count: the history must be known and the digest loaded. An empty history that is
  // known doesn't keep the page waiting.
  const isWaiting = !useTranscriptionHistory(({ isKnown }) => isKnown) || isLoading;
  // The page comes in one piece, so that nothing jumps. Only when a part is slow does the rest go ahead.
  const isHeldBack = !useDelayedFlag(isWaiting, HOLD_BACK_MS) && isWaiting;
  // Reports the page as done only after the waiting has ended and the frames have been awaited, so
  // that the content is drawn by then. It depends on isWaiting and not on isHeldBack: a page shown
  // early, with a part still loading, isn't done yet.
  useEffect(() => {
    if (!isWaiting) void waitForVisualFrames().then(homeDone);
  }, [isWaiting]);
  // False while the page is held back, even if one source already has something, so the parts that
  // depend on it appear together. The history alone is enough to make it true, which means the
  // digest can still be absent here.
  const hasActivity = !isHeldBack && (hasHistory || Boolean(digest?.hasAnyActivity));
  const active = hasActivity ? digest : null;
  const today = active?.days.find(({ date }) => date === active.today);
  // The timeline depends on the clock, so it is built again at each tick, but not when something
  // else renders the page, such as a change of filter. Without an active digest the result is
  // empty and the ribbon is left out.
  const timeline = useMemo(
    () => active && buildDayTimeline({ ...active, now, callsOnly }),
    [active, now, callsOnly],
  );
  // Taken from digest and not from active, so that upcoming events can find their notes even when
  // the page counts as having no activity. Today's notes stand first, and a note may occur in both
  // lists; the order matters to whoever searches from one end.
  const knownNotes = digest ? [...digest.todayNotes, ...digest.notes] : [];
  const openById = (id: number) => {
    // A note outside the loaded lists is still opened by its id, only without a folder and space.
    const note = knownNotes.find((known) => known.id === id);
    openNote(id, note?.folderId, note?.spaceId);
  };

  return (
    <div
      aria-busy={isHeldBack}
      className={`${PAGE_COLUMN} ${PAGE_PADDING} @container space-y-7 aria-busy:*:not-first:invisible`}
    >
      <div>
        <PageHeader
          eyebrow={formatDate(now, locale, { weekday: 'long', month: 'long', day: 'numeric' })}
          title={t(greetingAt(now.getHours()))}
        />
        {active && today && (
          <DigestSentences
            sentences={buildHomeSummary({ today, week: sumDailyStats(active.days), typingWpm })}
          />
        )}
      </div>
      <div className="space-y-2 empty:hidden">
        <CleanupCallout />
        <ReviewCallout />
        {/* It asks for what takes the service a moment, and mustn't stand before the rest of the page. */}
        {!isHeldBack && <VoicesPrompt />}
      </div>
      {timeline && (
        <DayRibbon
          timeline={timeline}
          now={now}
          onOpenNote={openById}
          onSelectDictation={choices.selectDictation}
        />
      )}
      <div className="grid @3xl:grid-cols-[minmax(0,1fr)_320px] grid-cols-1 items-start gap-7 2xl:grid-cols-[minmax(0,1fr)_360px]">
        <HistorySection
          {...{ digest, now, choices, hasActivity, isLoading }}
          onMoreNotes={() => setNotesLimit(notesLimit + NOTES_PAGE)}
        />
        <div className={classNames('min-w-0 space-y-5', hasActivity && '@max-3xl:order-first')}>
          {active && <WeekCard digest={active} typingWpm={typingWpm} />}
          <UpcomingSection now={now} notes={knownNotes} />
        </div>
      </div>
    </div>
  );
}

import type { AccountState } from '../../shared/bridge/accountRecords.ts';
import { homeMembers } from '../../shared/bridge/home.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Hub } from '../core/hub/hub.ts';
import { afterAnswer } from '../storage/afterAnswer.ts';
import { buildHomeDigest, type DigestSources } from './homeDigest.ts';
import { openCalendarApp } from './openCalendarApp.ts';

interface InsightsNeeds extends DigestSources {
  hub: Hub;
  account: { getState(): Pick<AccountState, 'user'> };
  platform: Platform;
  /** Settles when the history has been counted, as far as it may be. */
  rebuildCounters(): Promise<void>;
}

async function loadInsights() {
  const [{ buildInsightsDigest }, { loadSystemWords }] = await Promise.all([
    import('./insightsDigest.ts'),
    import('./wordsToTeach.ts'),
  ]);
  return { buildInsightsDigest, systemWords: await loadSystemWords() };
}

/** Counts dictations, and works out what Home and Insights show, so that no transcript has to go to a window. */
export function createInsights({ hub, account, platform, rebuildCounters, ...sources }: InsightsNeeds): void {
  const { database } = sources;
  let insights: ReturnType<typeof loadInsights> | undefined;
  hub.handle(homeMembers, {
    recordAnalyticsEvent: (_window, event) => {
      const answer = database.counters.recordAnalyticsEvent(event);
      if (!answer.ignored) afterAnswer(() => hub.push.broadcastToWindows('onAnalyticsChanged'));
      return answer;
    },
    getAnalyticsSummary: async () => {
      await rebuildCounters();
      return database.counters.getAnalyticsSummary();
    },
    getHomeDigest: async (_window, request) => {
      await rebuildCounters();
      return buildHomeDigest(sources, request ?? {});
    },
    getInsightsDigest: async (_window, request) => {
      insights ??= loadInsights();
      const [{ buildInsightsDigest, systemWords }] = await Promise.all([insights, rebuildCounters()]);
      // A teammate's note lists the user as anybody else
      const { user } = account.getState();
      return buildInsightsDigest(database, {
        range: request?.range,
        weekStartsOn: request?.weekStartsOn,
        selfEmails: [...database.calendars.getSelfEmails(), ...(user?.email ? [user.email] : [])],
        dictionary: database.dictionary.getDictionary(),
        systemWords,
      });
    },
    openCalendarApp: () => openCalendarApp(platform),
  });
}

import { act, fireEvent, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../../../../shared/bridge/calendarRecords.ts';
import type { TranscriptionItem } from '../../../../shared/bridge/history.ts';
import type { HomeDigest } from '../../../../shared/bridge/home.ts';
import type { ReprocessEngine } from '../../../../shared/bridge/postMeetingRecords.ts';
import { sumDailyStats } from '../../../../shared/home/index.ts';
import { localDateKey } from '../../../../shared/insights/analytics.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { removeHistoryItem, useTranscriptionHistory } from '../../../home/transcriptionHistoryStore.ts';
import { usePanelStore } from '../../../panel/panelNavigation.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { HomeFeedList } from './HomeFeedList.tsx';
import { HomePage } from './HomePage.tsx';
import type { FeedChoices } from './useFeedChoices.ts';
import type { HistoryActions } from './useHistoryActions.ts';

let service: ReturnType<typeof fakeService> | undefined;
afterEach(() => service?.stop());

// This page measures nothing, and a list without a height would draw no row
beforeEach(() => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(10_000);
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(100);
});
afterEach(() => vi.restoreAllMocks());

const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
const dictation = (id: number) =>
  ({
    id,
    text: `Thought ${id}`,
    raw_text: null,
    timestamp: inMinutes(-id),
    status: 'completed',
  }) as TranscriptionItem;

const NEW_USER: HomeDigest = {
  generatedAt: inMinutes(0),
  today: localDateKey(),
  weekStartsOn: 1,
  days: [],
  ticks: [],
  notes: [],
  hasMoreNotes: false,
  todayNotes: [],
  events: [],
  hasAnyActivity: false,
};

test('home tells of the day, joins a call, and reaches older dictations also after a delete', async () => {
  const call = {
    id: 'e1',
    summary: 'Planning',
    start_time: inMinutes(5),
    end_time: inMinutes(35),
    attendees_count: 3,
    hangout_link: 'https://call.test/1',
  } as CalendarEvent;
  const digest: HomeDigest = {
    ...NEW_USER,
    days: [{ ...sumDailyStats([]), date: NEW_USER.today, words: 1200, orvanes: 12 }],
    ticks: [1, 2].map((id) => ({ id, at: inMinutes(-id), words: 2, preview: `Thought ${id}` })),
    events: [call],
    hasAnyActivity: true,
  };
  useSettingsStore.setState({ gcalConnected: true, typingWordsPerMinute: 40 });
  service = fakeService({
    getHomeDigest: () => digest,
    getLabels: () => [],
    getTranscriptions: (limit = 0) =>
      Array.from({ length: Math.min(limit, 60) }, (_, index) => dictation(index + 1)),
    gcalGetUpcomingEvents: () => ({ success: true, events: [call] }),
  });
  render(
    <ToastProvider>
      <div className="kit-scroll">
        <HomePage />
      </div>
    </ToastProvider>,
  );

  expect((await screen.findByText('12 orvanes', { selector: 'b' })).parentElement?.textContent).toBe(
    'You’ve orvaned 1,200 words today across 12 orvanes. That’s 22 minutes you didn’t spend typing.',
  );
  fireEvent.click(await screen.findByText('Join & transcribe'));
  await expect
    .poll(() => service?.calls.filter(([name]) => name === 'openExternal' || name === 'joinCalendarMeeting'))
    .toEqual([
      ['openExternal', 'https://call.test/1'],
      ['joinCalendarMeeting', 'e1'],
    ]);
  await screen.findByText('Failed to start meeting transcription');

  await screen.findByText('Thought 50');
  // Tab leads past the day's dictations, however many there are, and past the list of all
  const ticks = screen.getAllByRole('button', { name: /· 2 words$/ });
  ticks[0]?.focus();
  await userEvent.tab();
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Show discarded' }));
  screen.getAllByRole('button', { name: 'Copy' })[0]?.focus();
  await userEvent.tab();
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Show more' }));
  // As many as are loaded yet
  expect(screen.queryByText('50 orvanes')).toBeNull();
  act(() => removeHistoryItem(3));
  fireEvent.click(screen.getByText('Show more'));
  await screen.findByText('Thought 60');
  expect(screen.queryByText('Show more')).toBeNull();
});

function showFirstDay(downloaded: boolean): void {
  service = fakeService({
    getHomeDigest: () => NEW_USER,
    getTranscriptions: () => [],
    getLabels: () => [],
    listReprocessEngines: () => [{ id: 'whisper:base', downloaded } as ReprocessEngine],
    listDiarizationEngines: () => [],
    gcalGetUpcomingEvents: () => ({ success: true, events: [] }),
  });
  render(
    <ToastProvider>
      <HomePage />
    </ToastProvider>,
  );
}

test('before the first dictation home tells a key that is held from one that is tapped', async () => {
  useSettingsStore.setState({ activationMode: 'push' });
  showFirstDay(true);
  await screen.findByText('Hold, talk, let go.');
  act(() => useSettingsStore.setState({ activationMode: 'tap' }));
  await screen.findByText('Tap to start, tap again to stop.');
});

test('before the first dictation home leads to the speech model that is missing', async () => {
  showFirstDay(false);
  fireEvent.click(await screen.findByRole('button', { name: 'Get a model' }));
  expect(usePanelStore.getState()).toMatchObject({ settingsOpen: true, settingsSection: 'models' });
});

test('an original stays open while its dictation is scrolled far out of sight', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(500);
  useTranscriptionHistory.setState({
    transcriptions: Array.from({ length: 50 }, (_, id) => ({
      ...dictation(id),
      raw_text: `Um, thought ${id}`,
    })),
  });
  const { container } = render(
    <div className="kit-scroll">
      <HomeFeedList
        digest={null}
        now={new Date()}
        choices={{ filter: 'all' } as FeedChoices}
        actions={{} as HistoryActions}
        onMoreNotes={() => undefined}
      />
    </div>,
  );
  const scroller = container.firstElementChild as Element;
  vi.spyOn(screen.getByRole('list'), 'getBoundingClientRect').mockImplementation(
    () => new DOMRect(0, -scroller.scrollTop),
  );
  const [original] = screen.getAllByRole('button', { name: 'Original' });
  await userEvent.click(original as Element);

  scroller.scrollTop = 4000;
  fireEvent.scroll(scroller);
  await screen.findByText('Thought 40');
  expect(screen.queryByText('Thought 1')).toBeNull();
  scroller.scrollTop = 0;
  fireEvent.scroll(scroller);
  await screen.findByText('Thought 1');
  expect(screen.getAllByRole('button', { expanded: true })).toEqual([original]);
});

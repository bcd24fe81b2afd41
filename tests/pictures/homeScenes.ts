/*
 * Describes the pictures of the home screen: lived in at several sizes, with every kind of
 * dictation, empty, broken, and with offers. `answers` replaces what the bridge returns for a
 * scene, and `show` then waits for or brings about the state. The scenes share the small builders
 * above the list, so a change to one of those alters several pictures.
 */
import type { Page } from 'playwright-core';
import { NO_UPDATES } from '../../src/shared/updateState.ts';
import { livedInEvents, madeEvent } from '../data/livedInCalendar.ts';
import { ANA, DICTATIONS, JONAS } from '../data/livedInTexts.ts';
import type { Scene } from './scene.ts';

const WITH_CALENDAR = {
  gcalGetConnectionStatus: { connected: true, accounts: [{ email: 'sam@harbour.example' }] },
};

/**
 * The id picks the text and the age: 3 is dated thirty minutes back. `fields` comes last and so
 * overrides any of these values.
 */
const dictation = (id: number, fields: object) => ({
  id,
  text: DICTATIONS[id],
  raw_text: null,
  status: 'completed',
  timestamp: new Date(Date.now() - id * 600_000).toISOString(),
  audio_duration_ms: 83_400,
  has_audio: 1,
  ...fields,
});

/**
 * One for each look of a row: cleaned with its original, right-to-left translation, failed,
 * discarded, and very long.
 */
const EVERY_KIND = [
  dictation(1, { raw_text: 'remind me to um ask the electrician whether the three phase line can stay' }),
  dictation(2, { route_kind: 'translation', text: 'وصلت العينات هذا الصباح.' }),
  dictation(3, { status: 'failed', error_code: 'INVALID_KEY', error_message: 'The key was refused.' }),
  dictation(4, { status: 'discarded' }),
  dictation(5, { text: DICTATIONS.join(' ') }),
];

/**
 * A text may also stand in a hidden element, and Playwright refuses to wait on several matches,
 * hence the filter and `first`.
 */
const see = (text: string) => (panel: Page) =>
  panel.getByText(text).filter({ visible: true }).first().waitFor();

/**
 * The same content for each size, so the pictures differ in layout alone.
 */
const livedIn = (name: string, size?: Scene['size']): Scene => ({
  name,
  size,
  answers: WITH_CALENDAR,
  show: see('Insurance'),
});

export const HOME_SCENES: Scene[] = [
  livedIn('home'),
  livedIn('home-wide', [1600, 900]),
  livedIn('home-narrow', [460, 800]),
  {
    name: 'home-history',
    answers: {
      ...WITH_CALENDAR,
      getTranscriptions: EVERY_KIND,
      gcalGetUpcomingEvents: {
        events: [madeEvent('The crane', 0, [ANA, JONAS]), ...livedInEvents().slice(2)],
      },
    },
    async show(panel) {
      // Has to match a single button. Among these dictations, only the first has a raw text.
      const original = panel.getByRole('button', { name: 'Original' });
      // A dispatched event works even while the button isn't visible, where a real click would
      // wait.
      await original.dispatchEvent('click');
      // Scrolling comes before the hover, so that the row under the pointer stays where it is.
      await original.evaluate((button) => button.closest('section')?.scrollIntoView());
      await panel.getByText('Remind me to ask').first().hover();
    },
  },
  {
    name: 'home-attendees',
    answers: WITH_CALENDAR,
    show: (panel) => panel.getByRole('button', { name: '4 attendees' }).click(),
  },
  {
    name: 'home-empty',
    answers: {
      getTranscriptions: [],
      getLabels: [],
      voiceDirectorySummary: { success: false },
      getHomeDigest: { days: [], ticks: [], notes: [], todayNotes: [], events: [], hasAnyActivity: false },
    },
    show: see('Nothing orvaned yet'),
  },
  { name: 'error-screen', answers: { getHomeDigest: { hasAnyActivity: true } }, show: see('Reload') },
  {
    name: 'home-offers',
    answers: {
      getVulkanWhisperStatus: { downloaded: false, vulkan: { available: true } },
      updatesGetState: { ...NO_UPDATES, supported: true, status: 'ready', version: '2.1.0' },
    },
    // The offers come from separate answers, so both are awaited.
    async show(panel) {
      await see('GPU acceleration available')(panel);
      await see('2.1.0 is ready')(panel);
    },
  },
];

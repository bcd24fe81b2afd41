// The application lives in Berlin on a Wednesday noon. Its week began with a Sunday of 25 hours.
import { mkdirSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { DatabaseManager } from '../../src/service/storage/databaseManager.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { goTo } from '../pictures/scene.ts';
import { launchOrvane, type Orvane, userDataOf } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const timeZone = 'Europe/Berlin';
const NOW = Date.parse('2024-10-30T12:00:00+01:00');
const MINUTE = 60_000;
const WEEK = { Sunday: '2024-10-27', Monday: '2024-10-28', Tuesday: '2024-10-29', Wednesday: '2024-10-30' };

/**
 * Source text that runs in the application's process and in its page. The distance to NOW is
 * worked out once and put in as a number, so time moves on from noon instead of standing still.
 * Dates made from given values stay as they are.
 */
const SET_THE_CLOCK = `{
  const [Real, ahead] = [Date, ${NOW - Date.now()}];
  globalThis.Date = class extends Real {
    constructor(...given) { super(...(given.length > 0 ? given : [Real.now() + ahead])); }
    static now() { return Real.now() + ahead; }
  };
}`;

/** Back from now, to some days before the month began. */
const every = (minutes: number) =>
  Array.from(
    { length: Math.floor((33 * 24 * 60) / minutes) },
    (_, index) => NOW - (index + 1) * minutes * MINUTE,
  );

/** Each is spoken at 150 words a minute. */
const DICTATIONS = every(47).map((at, index) => ({
  at,
  minutes: 1 + (index % 3),
  words: 150 * (1 + (index % 3)),
}));
/** In lines of a minute, of which the user speaks the first and every third. */
const MEETINGS = every(13 * 60 + 5).map((at, index) => {
  const minutes = 10 + (index % 4) * 6;
  const lines = Array.from({ length: minutes }, (_, line) => ({
    at: at + line * MINUTE,
    minutes: 1,
    words: 120,
    isOwn: line % 3 === 0,
  }));
  return { at, minutes, lines };
});
const OWN_LINES = MEETINGS.flatMap(({ lines }) => lines.filter(({ isOwn }) => isOwn));

/**
 * Swedish dates are written year first, as in 2024-10-30, so between can compare them as text.
 */
const dayOf = ({ at }: { at: number }) => new Date(at).toLocaleDateString('sv', { timeZone });
/**
 * Both ends count, so the same day given twice picks that one day. A meeting belongs to the day on
 * which it starts.
 */
const between = <Item extends { at: number }>(items: Item[], first: string, last = WEEK.Wednesday) =>
  items.filter((item) => dayOf(item) >= first && dayOf(item) <= last);
const total = <Field extends string>(items: Array<Record<Field, number>>, field: Field) =>
  items.reduce((sum, item) => sum + item[field], 0);
const wordsOf = (items: Array<{ words: number }>) => `${total(items, 'words').toLocaleString('en')} words`;

function duration(exactMinutes: number): string {
  // Rounds before it splits: 119.6 minutes become 120 and read '2 h', not '1 h 60 min'.
  const [hours, minutes] = [Math.floor(Math.round(exactMinutes) / 60), Math.round(exactMinutes) % 60];
  if (hours === 0) return minutes === 1 ? '1 minute' : `${minutes} minutes`;
  return minutes === 0 ? `${hours} h` : `${hours} h ${minutes} min`;
}

/** Typing goes at 40 words a minute. */
const saved = (dictations: typeof DICTATIONS) =>
  `That’s ${duration(total(dictations, 'words') / 40 - total(dictations, 'minutes'))} you didn’t spend typing.`;

function fillHome(userData: string): void {
  mkdirSync(userData, { recursive: true });
  const database = new DatabaseManager({ userData, logger: silentLogger });
  const speech = (words: number) => 'oak '.repeat(words).trim();
  database.operation('Error filling the home', () => {
    // DICTATIONS runs back from now. Turned round, the oldest is stored first, as it would be in
    // real use.
    for (const { at, words } of DICTATIONS.toReversed())
      database.history.saveTranscription(speech(words), null, { analyticsOccurredAt: new Date(at).toJSON() });
    for (const { at, lines } of MEETINGS) {
      const transcript = lines.map((line) => ({
        text: speech(line.words),
        source: line.isOwn ? 'mic' : 'system',
        timestamp: line.at,
        endTimestamp: line.at + MINUTE,
      }));
      // The note is saved while the arguments are worked out, so its row exists when the update
      // runs. SQLite's 'unixepoch' counts in seconds, hence the division by 1000.
      database
        .sql("UPDATE notes SET transcript = ?, created_at = datetime(?, 'unixepoch') WHERE id = ?")
        .run(JSON.stringify(transcript), at / 1000, database.notes.saveNote('Call', '', 'meeting').note.id);
    }
  });
  database.close();
}

let desktop: VirtualDesktop;
let orvane: Orvane;
let panel: Page;

/**
 * Also turns the unbreakable spaces that locale formatting may put in, as before AM and PM, into
 * plain ones.
 */
const plain = (text: string) => text.replace(/\s+/g, ' ');
const says = (sentences: string[]) =>
  expect.poll(async () => plain(await panel.locator('body').innerText())).toContain(sentences.join(' '));
/** What a chart tells of each of its marks. */
const marksOf = async (chart: string) =>
  (await panel.getByLabel(chart).locator('title').allTextContents()).map(plain).sort();

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  // The database is filled and closed before the application starts and opens it.
  fillHome(userDataOf(desktop));
  // Node splits NODE_OPTIONS at spaces, so the script travels as base64.
  const NODE_OPTIONS = `--import=data:text/javascript;base64,${btoa(SET_THE_CLOCK)}`;
  orvane = await launchOrvane(desktop, { panel: true, env: { TZ: timeZone, NODE_OPTIONS } });
  panel = await orvane.window('control-panel');
  await panel.addInitScript(SET_THE_CLOCK);
  // An init script takes effect at the next load, hence the reload. The timeout lets evaluate
  // return before its page goes away, and the wait for the load begins together with it.
  await Promise.all([panel.waitForEvent('load'), panel.evaluate('setTimeout(() => location.reload())')]);
});
afterAll(async () => {
  await orvane?.quit();
  await desktop?.stop();
});

it('Home tells of today, and of each day of the week', async () => {
  const today = between(DICTATIONS, WEEK.Wednesday);
  // A dictation of one minute has 150 words. Typing them takes 3.75 minutes, so it saves 2.75.
  await says([`You’ve orvaned ${wordsOf(today)} today across ${today.length} orvanes.`, saved(today)]);
  const days = Object.entries(WEEK).map(
    ([name, day]) =>
      `${name}: ${duration(total(between([...DICTATIONS, ...MEETINGS], day, day), 'minutes'))}`,
  );
  // The days still to come have a mark with a bare name. Both sides are sorted, as marksOf gives
  // no order of its own.
  expect(await marksOf('Meeting and dictation time per day this week')).toEqual(
    [...days, 'Thursday', 'Friday', 'Saturday'].sort(),
  );
});

// The data reach back 33 days, into late September, so Year has to add up more than Month does.
it.each([
  ['Week', WEEK.Sunday],
  ['Month', '2024-10-01'],
  ['Year', '2024-01-01'],
])(
  'Insights adds up the %s, and puts all talk in the hour of the clock on the wall',
  async (range, first) => {
    const [dictations, meetings, own] = [
      between(DICTATIONS, first),
      between(MEETINGS, first),
      between(OWN_LINES, first),
    ];
    await goTo(panel, 'Insights');
    await panel.getByRole('tab', { name: range }).click();
    await says([
      `You spent ${duration(total(meetings, 'minutes'))} in ${meetings.length} meetings and said ${wordsOf(own)} yourself.`,
      `You orvaned ${wordsOf(dictations)} in ${dictations.length.toLocaleString('en')} orvanes.`,
      saved(dictations),
    ]);
    const hours = new Map<string, number>();
    // The minutes go whole to the hour in which the talk began: three minutes from 11:59 count for
    // 11 AM. The same hour of the same weekday adds up over the weeks, and so do the two hours
    // from 2 AM on the long Sunday.
    for (const { at, minutes } of [...dictations, ...own]) {
      const hour = plain(
        new Date(at).toLocaleString('en', { timeZone, weekday: 'long', hour: 'numeric' }),
      ).replace(',', '');
      hours.set(hour, (hours.get(hour) ?? 0) + minutes);
    }
    const expected = [...hours].map(([hour, minutes]) => `${hour}: ${duration(minutes)}`);
    // An hour without talk has no entry in the map, so the chart may not have a mark for it
    // either.
    expect(await marksOf('Time you spent talking, by weekday and hour')).toEqual(expected.sort());
  },
);

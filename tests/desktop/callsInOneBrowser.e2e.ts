// A day of calls in one browser.
import { type Browser, type BrowserContext, chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import {
  CALENDAR_CLIENTS,
  CalendarServices,
  googleEvent,
  type MadeCalendar,
} from '../servers/providers/calendars.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { onSmallRecogniser } from './meetingRecorder.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { playBrowser } from './playBrowser.ts';
import { shownPrompt } from './shownPrompt.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';
import { CALLS_ALLOWED, openWebCall, type WebCall } from './webCall.ts';

const ADA = 'ada@example.org';
const LINK = 'https://meet.google.com/abc-defg-hij';
/** Whoever changes from one tab to the next has both open for a while. */
const BOTH_OPEN_MS = 4000;
/** A shorter one may have been left and joined again. */
const SURE_CALL_MS = 60_000;
/** After five seconds of silence any call would be the next one. */
const BETWEEN_CALLS_MS = 1500;
/** The recogniser is small: only some of the words are heard. */
const SAID = [
  ['We will open the window and read the first page of the book.', /window|page|book/],
  ['The children will travel to the mountains in the summer.', /children|travel|mountains|summer/],
  ['We should talk about the weather and the price of the new house.', /weather|price|house/],
] as const;
const services = new CalendarServices();
let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let browser: Browser;
let calls: BrowserContext;
let nextAddress: () => Promise<string>;
let calendar: MadeCalendar;
/** The call that is recorded as a test ends. */
let latest: WebCall;
/**
 * How many prompt lines of the log earlier presses have dealt with. The log keeps growing over all
 * tests, so this is not set back between them.
 */
let cardsSeen = 0;

/**
 * The sentence goes in as an argument that the shell reads as $0, so it needs no escaping. The
 * answer is a whole WAV file as a data address, kept on one line by -w0.
 */
const speech = (call: number) =>
  desktop.run('sh', [
    '-c',
    'echo "data:audio/wav;base64,$(flite -voice rms -t "$0" -o /dev/stdout | base64 -w0)"',
    `${SAID[call]?.[0]}`,
  ]);
const say = async (call: number, tab: WebCall) => tab.hear(await speech(call));

async function join(): Promise<WebCall> {
  const tab = await openWebCall(calls, LINK);
  await tab.unmute();
  await tab.join();
  return tab;
}

/** On the next card that comes up, or only sees it. */
async function press(name: string | null, heading: string): Promise<void> {
  // Splitting by the text and taking one off counts how often it stands in the log: two cards give
  // three pieces, so 2.
  const shown = () => orvane.log.split('Meeting prompt visible').length - 1;
  await expect.poll(shown, { timeout: 90_000 }).toBeGreaterThan(cardsSeen);
  // Takes the present count rather than adding one, so cards that came up in between count as seen
  // too.
  cardsSeen = shown();
  const prompt = await shownPrompt(orvane);
  await prompt.getByRole('heading', { name: heading }).waitFor();
  if (name) await prompt.getByRole('button', { name }).click();
}

/**
 * The length of the log is taken before the act. Taken afterwards, it could lie behind the awaited
 * line, and without it the line of an earlier recording would do.
 */
async function started(act: () => Promise<unknown>): Promise<void> {
  const from = orvane.log.length;
  await act();
  await orvane.waitFor('Meeting transcription started successfully', from);
}

const notes = () =>
  orvane.rows<{ title: string; transcript: string }>('SELECT title, transcript FROM notes ORDER BY id');
/** Which of the sentences stand in each of the latest notes. */
const heardIn = (count: number) =>
  notes()
    .slice(-count)
    .map(({ transcript }) => [...SAID.keys()].filter((call) => SAID[call]?.[1].test(transcript)));

/**
 * The event carries the same link as the web calls, so a reminder and a joined tab belong to one
 * address.
 */
const meeting = (title: string) => {
  const attendees = [{ email: ADA, self: true }, { email: 'bob@example.org' }];
  return googleEvent(title, 0.9, { attendees, hangoutLink: LINK });
};

beforeAll(async () => {
  [desktop, providers] = await Promise.all([
    startVirtualDesktop({ sound: true }),
    startProviderServer(services.routes),
  ]);
  // The addresses come one at a time in the order they were opened: below, the consent page of the
  // calendar first and the meeting link after it.
  nextAddress = playBrowser(desktop);
  const env = { ...providers.env, ...CALENDAR_CLIENTS };
  orvane = await launchOrvane(desktop, { ...(await onSmallRecogniser(desktop, env)), panel: true });
  browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    headless: false,
    args: ['--no-sandbox', ...CALLS_ALLOWED],
    env: desktop.env as Record<string, string>,
  });
  calls = await browser.newContext();
  // Every request of these tabs gets the same small page, so the meeting link opens without
  // reaching the real service.
  await calls.route('**', (route) =>
    route.fulfill({ contentType: 'text/html', body: '<title>Call</title>' }),
  );
});
// The question marks matter when the setup failed halfway. The browser and the application go
// before the desktop they run on.
afterAll(async () => {
  await browser?.close();
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
});

it('gives the call that is joined before the last is left a note with its own words', async () => {
  const first = await join();
  await started(() => press('Record meeting', 'Meeting detected'));
  await say(0, first);

  // This call stays open as the test ends, because the next test begins with it being recorded.
  latest = await join();
  await delay(BOTH_OPEN_MS);
  // Both steps stand inside, so the log is watched from before the first call is left. The second
  // recording begins with the button, not with the leaving.
  await started(async () => {
    await first.leave();
    await press('New note', 'Another call?');
  });
  await say(1, latest);
  await expect.poll(() => heardIn(2)).toEqual([[0], [1]]);
});

it('records the meeting joined by its reminder once the last call is left, and ends with it', async () => {
  calendar = services.addCalendar('own', { owner: ADA }, [meeting('Review')]);
  const panel = await orvane.window('control-panel');
  await panel.getByRole('navigation').getByRole('button', { name: 'Integrations' }).click();
  await panel.getByRole('button', { name: 'Connect Google Calendar' }).click();
  await fetch(services.consent(await nextAddress(), ADA));
  await press('Join & transcribe', 'Review');
  expect(await nextAddress()).toBe(LINK);
  const next = await join();
  // Presses nothing, but counts the card that joining brings up. Otherwise the next press would
  // take it for a new one.
  await press(null, 'Review');
  await delay(BOTH_OPEN_MS);
  // No button is pressed here: leaving the old call is enough to start the recording, as the
  // reminder was already answered with "Join & transcribe".
  await started(() => latest.leave());
  await say(2, next);
  await next.leave();
  // Until a minute after its time he may come back
  await expect.poll(() => orvane.log, { timeout: 150_000 }).toContain("reason: 'mic-released'");

  await expect.poll(() => heardIn(3)).toEqual([[0], [1], [2]]);
  expect(notes()[2]?.title).toBe('Review');
  // A note without a length would be one whose recording was not brought to its end, so no row may
  // be left over.
  const withoutLength = () => orvane.rows('SELECT id FROM notes WHERE audio_duration_seconds IS NULL');
  await expect.poll(withoutLength).toEqual([]);
});

it('asks about the next call also where it is joined at once after the last one was left', async () => {
  const first = await join();
  await started(() => press('Record meeting', 'Meeting detected'));
  await say(0, first);
  await delay(SURE_CALL_MS);
  // The tab is opened ahead, so that loading it adds nothing to the short silence measured below.
  latest = await openWebCall(calls, LINK);
  const from = orvane.log.length;
  await first.leave();
  // The pause is counted from when the application has noticed the free microphone. With 1.5
  // seconds it stays under the five that would make any call the next one.
  await orvane.waitFor("microphone: 'free'", from);
  await delay(BETWEEN_CALLS_MS);
  await latest.unmute();
  await latest.join();
  await started(() => press('New note', 'Another call?'));
  await say(1, latest);
  await expect.poll(() => heardIn(2)).toEqual([[0], [1]]);
});

it('records the next meeting also where its user has joined it muted', async () => {
  // The new event only waits at the calendar server. The sync on the next line is what brings it
  // into the application.
  calendar.changes.push(['Plans', meeting('Plans')]);
  await orvane.bridge.gcalSyncEvents();
  await press('Join & transcribe', 'Plans');
  const next = await openWebCall(calls, LINK);
  const from = orvane.log.length;
  // The microphone is held for a moment and released before the call is joined. Waiting for the
  // log makes sure that the application saw it, since a quick change could pass unnoticed.
  await next.unmute();
  await orvane.waitFor("microphone: 'held'", from);
  await next.mute();
  await next.join();
  await press(null, 'Plans');
  await started(() => latest.leave());
  await say(2, next);
  // The first of the two is the note that the test before left recording, hence sentence 1 and
  // then sentence 2.
  await expect.poll(() => heardIn(2)).toEqual([[1], [2]]);
  expect(notes().at(-1)?.title).toBe('Plans');
});

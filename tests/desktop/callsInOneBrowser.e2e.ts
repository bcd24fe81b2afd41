// A day of calls in one browser, each joined before the last is left.
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import { CALENDAR_CLIENTS, CalendarServices, googleEvent } from '../servers/providers/calendars.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { onSmallRecogniser } from './meetingRecorder.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { playBrowser } from './playBrowser.ts';
import { shownPrompt } from './shownPrompt.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const ADA = 'ada@example.org';
const LINK = 'https://meet.google.com/abc-defg-hij';
/** Whoever changes from one tab to the next has both open for a while. */
const BOTH_OPEN_MS = 4000;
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
let cardsSeen = 0;

const say = (call: number) =>
  desktop.run('sh', [
    '-c',
    'flite -voice rms -t "$0" -o /dev/stdout | paplay -d vspeaker',
    `${SAID[call]?.[0]}`,
  ]);

/** A page that has the microphone is all that a call is to the desktop. */
async function join(): Promise<Page> {
  const page = await calls.newPage();
  await page.goto(LINK);
  await page.evaluate(async () => {
    // Where the page keeps no hold of its stream, the browser closes the microphone after half a minute
    Object.assign(globalThis, { stream: await navigator.mediaDevices.getUserMedia({ audio: true }) });
  });
  return page;
}

/** On the next card that comes up, or only sees it. */
async function press(name: string | null, heading: string): Promise<void> {
  const shown = () => orvane.log.split('Meeting prompt visible').length - 1;
  await expect.poll(shown, { timeout: 90_000 }).toBeGreaterThan(cardsSeen);
  cardsSeen = shown();
  const prompt = await shownPrompt(orvane);
  await prompt.getByRole('heading', { name: heading }).waitFor();
  if (name) await prompt.getByRole('button', { name }).click();
}

beforeAll(async () => {
  [desktop, providers] = await Promise.all([
    startVirtualDesktop({ sound: true }),
    startProviderServer(services.routes),
  ]);
  nextAddress = playBrowser(desktop);
  const env = { ...providers.env, ...CALENDAR_CLIENTS };
  orvane = await launchOrvane(desktop, { ...(await onSmallRecogniser(desktop, env)), panel: true });
  browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    headless: false,
    args: ['--no-sandbox', '--use-fake-ui-for-media-stream'],
    env: desktop.env as Record<string, string>,
  });
  calls = await browser.newContext();
  await calls.route('**', (route) =>
    route.fulfill({ contentType: 'text/html', body: '<title>Call</title>' }),
  );
});
afterAll(async () => {
  await browser?.close();
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
});

it('gives each call a note with its own words, and ends the recording of one to which nobody came', async () => {
  const started = async (act: () => Promise<unknown>) => {
    const from = orvane.log.length;
    await act();
    await orvane.waitFor('Meeting transcription started successfully', from);
  };
  const first = await join();
  await started(() => press('Record meeting', 'Meeting detected'));
  await say(0);

  const second = await join();
  await delay(BOTH_OPEN_MS);
  await started(async () => {
    await first.close();
    await press('New note', 'Another call?');
  });
  await say(1);

  const attendees = [{ email: ADA, self: true }, { email: 'bob@example.org' }];
  services.addCalendar('own', { owner: ADA }, [googleEvent('Review', 0.9, { attendees, hangoutLink: LINK })]);
  const panel = await orvane.window('control-panel');
  await panel.getByRole('navigation').getByRole('button', { name: 'Integrations' }).click();
  await panel.getByRole('button', { name: 'Connect Google Calendar' }).click();
  await fetch(services.consent(await nextAddress(), ADA));
  await press('Join & transcribe', 'Review');
  expect(await nextAddress()).toBe(LINK);
  const third = await join();
  await press(null, 'Review');
  await delay(BOTH_OPEN_MS);
  await started(() => second.close());
  await say(2);
  await third.close();
  await expect.poll(() => orvane.log, { timeout: 90_000 }).toContain("reason: 'mic-released'");

  const notes = () =>
    orvane.rows<{ title: string; transcript: string }>('SELECT title, transcript FROM notes');
  const heard = () => notes().map(({ transcript }) => SAID.map(([, words]) => words.test(transcript)));
  await expect.poll(heard).toEqual([
    [true, false, false],
    [false, true, false],
    [false, false, true],
  ]);
  expect(notes()[2]?.title).toBe('Review');
  const withoutLength = () => orvane.rows('SELECT id FROM notes WHERE audio_duration_seconds IS NULL');
  await expect.poll(withoutLength).toEqual([]);
});

import { afterAll, beforeAll, expect, it } from 'vitest';
import {
  CALENDAR_CLIENTS,
  CalendarServices,
  googleEvent,
  graphEvent,
} from '../servers/providers/calendars.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { playBrowser } from './playBrowser.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const ADA = 'ada@example.org';
const LINK = 'https://meet.google.com/abc-defg-hij';
const services = new CalendarServices();
let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let nextAddress: () => Promise<string>;

beforeAll(async () => {
  [desktop, providers] = await Promise.all([
    startVirtualDesktop({ sound: true }),
    startProviderServer(services.routes),
  ]);
  nextAddress = playBrowser(desktop);
  orvane = await launchOrvane(desktop, { env: { ...providers.env, ...CALENDAR_CLIENTS } });
});
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
});

async function signIn(start: () => Promise<unknown>, email: string): Promise<void> {
  const answer = start();
  const page = await fetch(services.consent(await nextAddress(), email));
  expect(await page.text()).toContain('Calendar connected');
  expect(await answer).toEqual({ success: true, email });
}

async function shownPrompt(from: number) {
  await orvane.waitFor('Meeting prompt visible', from);
  const page = await orvane.window('meeting-notification');
  await expect
    .poll(() => page.getByRole('region').evaluate((card) => getComputedStyle(card).opacity))
    .toBe('1');
  return page;
}

it('asks when another program opens the microphone, and is swiped away with a real pointer', async () => {
  const call = desktop.start('parec', ['-d', 'vmic']);
  const prompt = await shownPrompt(0);
  expect(await prompt.getByRole('heading').textContent()).toBe('Meeting detected');
  await desktop.run(
    'xdotool',
    'mousemove 760 60 mousedown 1 mousemove 720 60 mousemove 650 60 mouseup 1'.split(' '),
  );
  await expect.poll(() => prompt.isClosed()).toBe(true);
  expect([orvane.log.includes("action: 'dismiss'"), orvane.rows('SELECT id FROM notes')]).toEqual([true, []]);
  call.kill();
});

it('reads two calendars, reminds of a call, and opens its link and records it', async () => {
  const attendees = [
    { email: ADA, self: true },
    { email: 'bob@example.org', displayName: 'Bob Stone' },
  ];
  services.addCalendar('work', { owner: 'ada@work.example' }, [graphEvent('Review', 240)]);
  services.addCalendar('own', { owner: ADA }, [
    googleEvent('Plans for spring', 0.9, { attendees, hangoutLink: LINK }),
  ]);
  const from = orvane.log.length;
  await signIn(orvane.bridge.mcalStartOAuth, 'ada@work.example');
  await signIn(orvane.bridge.gcalStartOAuth, ADA);
  const { events } = await orvane.bridge.gcalGetUpcomingEvents();
  expect(events.map(({ summary }) => summary)).toEqual(['Plans for spring', 'Review']);

  const prompt = await shownPrompt(from);
  expect(await prompt.getByRole('heading').textContent()).toBe('Plans for spring');
  await prompt.getByRole('button', { name: 'Join & transcribe' }).click();
  expect(await nextAddress()).toBe(LINK);
  await orvane.waitFor('Meeting transcription started successfully', from);
  expect(orvane.rows('SELECT calendar_event_id, participants FROM notes')).toEqual([
    { calendar_event_id: 'Plans for spring', participants: expect.stringContaining('Bob Stone') },
  ]);
});

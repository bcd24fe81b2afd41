// How a meeting finds the user: by its microphone, or from a calendar that they have connected.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import {
  CALENDAR_CLIENTS,
  CalendarServices,
  googleEvent,
  graphEvent,
} from '../servers/providers/calendars.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { onSmallRecogniser } from './meetingRecorder.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { playBrowser } from './playBrowser.ts';
import { shownPrompt } from './shownPrompt.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/** A shorter use of the microphone is not taken for a call. */
const SHORTEST_CALL_MS = 30_000;
/** A shorter rest is that of a muted microphone. */
const BETWEEN_CALLS_MS = 7000;
/**
 * Long, because these waits last until an event in the calendar comes due, not until the app has
 * finished some work.
 */
const NEXT_REMINDER = { timeout: 180_000 };
const CALL_OVER = { timeout: 90_000 };
const ADA = 'ada@example.org';
const LINK = 'https://meet.google.com/abc-defg-hij';
/**
 * Spoken aloud and also handed to the recogniser's environment as its answer, so a turn can be
 * looked up by this exact text.
 */
const SAID = 'We should talk about the spring.';
/**
 * Made at once, since its routes go to the provider server in beforeAll. The calendars themselves
 * are added later, by the test that connects them.
 */
const services = new CalendarServices();
let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let panel: Page;
let nextAddress: () => Promise<string>;

const button = (name: string | RegExp) => panel.getByRole('button', { name, exact: true }).first();
const goTo = (name: string) => panel.getByRole('navigation').getByRole('button', { name }).click();

/**
 * The text travels as the argument $0 and not as part of the script, so quotes in it cannot break
 * the command. The call ends when paplay has played the sound.
 */
const say = (text: string) =>
  desktop.run('sh', ['-c', 'flite -t "$0" -o /dev/stdout | paplay -d vspeaker', text]);

async function launch(env: NodeJS.ProcessEnv = {}): Promise<void> {
  // What the caller passes is spread last and wins over the defaults.
  const local = await onSmallRecogniser(desktop, { ...providers.env, SMALL_RECOGNISER_ANSWER: SAID, ...env });
  orvane = await launchOrvane(desktop, { ...local, panel: true });
  // Fetched again at each launch, as the page of an app that has quit is of no use to the next.
  panel = await orvane.window('control-panel');
}

async function connect(calendar: string, email: string): Promise<void> {
  await button(`Connect ${calendar}`).click();
  // Plays the user's part in the browser: the app opens its sign-in address, and this turns that
  // address into the one that follows consent and loads it.
  const page = await fetch(services.consent(await nextAddress(), email));
  expect(await page.text()).toContain('Calendar connected');
  await panel.getByRole('region', { name: calendar }).getByText('Connected').waitFor();
}

beforeAll(async () => {
  [desktop, providers] = await Promise.all([
    startVirtualDesktop({ sound: true }),
    startProviderServer(services.routes),
  ]);
  // Set up before the launch, so that addresses the app opens are caught from the start.
  nextAddress = playBrowser(desktop);
  await launch();
});
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
});

it('asks when another program opens the microphone, and is swiped away with a real pointer', async () => {
  const call = desktop.start('parec', ['-d', 'vmic']);
  const prompt = await shownPrompt(orvane);
  expect(await prompt.getByRole('heading').textContent()).toBe('Meeting detected');
  // Its window reaches the screen a moment after its page has drawn the card
  await expect
    .poll(async () => {
      // Two moves in each try, so that the pointer really travels over the card even when it
      // already stood at the last position.
      await desktop.run('xdotool', 'mousemove 740 60 mousemove 760 60'.split(' '));
      return prompt.getByRole('region').evaluate((card) => card.matches(':hover'));
    })
    .toBe(true);
  await desktop.run('xdotool', ['mousedown', '1']);
  // A page that is busy hears of the press only after the pointer would have left it.
  await prompt.locator('section[style*="translate"]').waitFor();
  // From 760 the pointer goes left to 720 and on to 650, 110 pixels in all, and the button is let
  // go there. The two steps make it a drag and not a jump.
  await desktop.run('xdotool', 'mousemove 720 60 mousemove 650 60 mouseup 1'.split(' '));
  await orvane.waitFor("action: 'dismiss'");
  await expect.poll(() => prompt.isClosed()).toBe(true);
  // A prompt that is swiped away leaves no note behind. The count of two in the next test rests on
  // this.
  expect(orvane.rows('SELECT id FROM notes')).toEqual([]);
  call.kill();
});

it('asks about the next call, and gives it a note of its own from its first word', async () => {
  // It may have missed that the declined call is over
  await orvane.quit();
  await launch();
  // Opens the microphone, answers the prompt under the expected heading and waits for the
  // recording. It gives back the recorder, because the caller decides when that call ends.
  const callIn = async (heading: string, answer: string) => {
    const from = orvane.log.length;
    const call = desktop.start('parec', ['-d', 'vmic']);
    // Searched from the noted place, as the log already holds the first prompt when the second
    // call comes.
    await expect.poll(() => orvane.log.slice(from), { timeout: 20_000 }).toContain('Meeting prompt visible');
    const prompt = await orvane.window('meeting-notification');
    await prompt.getByRole('heading', { name: heading }).waitFor();
    // Spoken while the prompt is still open, so the words come before the answer to it.
    await say(SAID);
    await prompt.getByRole('button', { name: answer }).click();
    await orvane.waitFor('Meeting transcription started successfully', from);
    return call;
  };
  const first = await callIn('Meeting detected', 'Record meeting');
  await say(SAID);
  const from = orvane.log.length;
  first.kill();
  // A busy machine hears of it late
  await orvane.waitFor("microphone: 'free'", from);
  // A new use of the microphone that came sooner would count as the same call, and no second
  // prompt would appear.
  await delay(BETWEEN_CALLS_MS);
  // The first recording is still running, hence the other heading and the choice of a new note.
  const second = await callIn('Another call?', 'New note');
  await panel.locator('.turn', { hasText: SAID }).first().waitFor();
  expect(orvane.rows('SELECT title FROM notes')).toHaveLength(2);
  await button(/^Stop/).click();
  second.kill();
  await goTo('Home');
});

it('says what to set when a calendar has no client id', async () => {
  await button('Connect Calendar').click();
  // No client ids were passed at this launch, so each maker's button must name its own variable,
  // such as GOOGLE_CALENDAR_CLIENT_ID.
  for (const maker of ['Google', 'Microsoft']) {
    await button(`Connect ${maker} Calendar`).click();
    await panel.getByText(`${maker.toUpperCase()}_CALENDAR_CLIENT_ID`).waitFor();
    // The message is closed before the next round, which needs the buttons behind it.
    await button('OK').click();
  }
});

it('connects two calendars, shows their events at home, and reminds of the call that is due', async () => {
  await orvane.quit();
  await launch(CALENDAR_CLIENTS);
  const attendees = [
    { email: ADA, self: true },
    { email: 'bob@example.org', displayName: 'Bob Stone' },
    { email: 'cleo@example.org', displayName: 'Cleo Marsh' },
  ];
  // Both calendars are filled before they are connected, so their events are there when the app
  // first asks.
  services.addCalendar('work', { owner: 'ada@work.example' }, [
    graphEvent('Review', 240, {
      subject: 'Review',
      attendees: [{ emailAddress: { address: 'dan@work.example' } }],
    }),
  ]);
  services.addCalendar('own', { owner: ADA }, [
    googleEvent('Plans for spring', 0.9, { attendees, hangoutLink: LINK }),
    googleEvent('Retrospective', 3, { attendees, hangoutLink: `${LINK}-later` }),
  ]);
  await goTo('Integrations');
  await connect('Microsoft Calendar', 'ada@work.example');
  await connect('Google Calendar', ADA);
  await goTo('Home');
  for (const event of ['Plans for spring', 'Review'])
    await panel.getByRole('listitem').filter({ hasText: event }).waitFor();

  const prompt = await shownPrompt(orvane);
  expect(await prompt.getByRole('heading').textContent()).toBe('Plans for spring');
  await prompt.getByRole('button', { name: 'Join & transcribe' }).click();
  expect(await nextAddress()).toBe(LINK);
  await orvane.waitFor('Meeting transcription started successfully');
  // The event's id equals its title here, so the row shows that the note is tied to the right
  // event. The recording goes on into the next two tests.
  expect(
    orvane.rows('SELECT title, calendar_event_id FROM notes WHERE calendar_event_id IS NOT NULL'),
  ).toEqual([{ title: 'Plans for spring', calendar_event_id: 'Plans for spring' }]);
});

it('reminds of the next meeting while this one is recorded', async () => {
  // On a busy machine it is due before the last test has ended
  const reminders = () => orvane.log.split('Meeting prompt visible').length - 1;
  // Splitting by the line gives one piece more than there are lines. Two means the reminder of the
  // last test and the one that is awaited here.
  await expect.poll(reminders, NEXT_REMINDER).toBe(2);
  const prompt = await shownPrompt(orvane);
  await prompt.getByRole('heading', { name: 'Retrospective' }).waitFor();
  // Its cross shows only under the pointer
  await prompt.getByRole('region').hover();
  await prompt.getByRole('button', { name: 'Close' }).click();
  await expect.poll(() => prompt.isClosed()).toBe(true);
  // Closing the reminder must leave the running recording alone.
  expect(await orvane.bridge.isMeetingRecorded()).toBe(true);
});

it('offers the invited as names, and ends the recording with its call', async () => {
  const from = orvane.log.length;
  const call = desktop.start('parec', ['-d', 'vmic']);
  await orvane.waitFor("microphone: 'held'", from);
  // Started when the microphone is held but awaited further down, so the renaming below happens
  // within the 30.5 seconds and adds nothing to them.
  const lasted = delay(SHORTEST_CALL_MS + 500);
  await say(SAID);
  await button(/^Rename/).click();
  // Both guests have to be offered, so the one who is not chosen is waited for first.
  await panel.getByRole('option', { name: 'Cleo Marsh' }).waitFor();
  await panel.getByRole('option', { name: 'Bob Stone bob@example.org' }).click();
  await button('Save').click();
  await lasted;
  call.kill();

  // The test does not press Stop: the end of the call alone has to end the recording, and the log
  // must give that as the reason.
  await expect.poll(() => orvane.log, CALL_OVER).toContain("reason: 'mic-released'");
  await button('Resume').waitFor();
  await panel.locator('.turn', { hasText: SAID }).getByText('Bob Stone').first().waitFor();
});

it('asks about neither of the two meetings again after a restart', async () => {
  await orvane.quit();
  await launch(CALENDAR_CLIENTS);
  const settled = () => orvane.log.split('Suppressing detection').length - 1;
  // Waits until both meetings have come up and been passed over. The check for prompts below would
  // mean nothing before that, as none could have appeared yet.
  await expect.poll(settled, NEXT_REMINDER).toBe(2);
  expect(orvane.log).not.toContain('Meeting prompt visible');
});

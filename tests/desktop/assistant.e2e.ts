/*
 * Drives dictation and the voice assistant from key press to pasted text, panel and database, with
 * local servers in place of the speech, model and cloud services. A test sets the words that the
 * speech server will hear, plays a sound, and waits for a line in the log or a text in a window.
 * The tests build on each other: conversations, the note about the oak and the open panel carry
 * over from one to the next, so their order matters. The last two restart the application, after
 * which the page in `pill` is no longer used.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { delay } from '../../src/shared/async/delay.ts';
import type { StoredSettings } from '../../src/window/settings/table/index.ts';
import { startStandInCloud } from '../servers/cloud/standInCloud.ts';
import { KEYS } from '../servers/providers/accounts.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import type { ModelQuestion, ModelReply } from '../servers/providers/routes.ts';
import { openTextField } from './openTextField.ts';
import { type LaunchOptions, launchOrvane, type Orvane } from './orvane.ts';
import { playBrowser } from './playBrowser.ts';
import { untilTrue } from './untilTrue.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const PICTURES = join(import.meta.dirname, '../../build/pictures');
const ASSISTANT_KEY = 'F9';
const DICTATED =
  'Tomorrow we move the long bench first, then the band saw, and only when both of them stand where they belong do we bring the timber over. Ask Jonas for the trailer, and tell the neighbours that the lane will be closed until noon.';
const QUESTION = 'When does the oak arrive?';
const ANSWER =
  'The oak arrives on **Thursday**.\n\n- Northlight brings 40 boards\n- The rest follows in March';
const SETTINGS: Partial<StoredSettings> = {
  transcriptionMode: 'providers',
  useLocalWhisper: false,
  cloudTranscriptionProvider: 'deepgram',
  cloudTranscriptionModel: 'nova-3',
  showTranscriptionPreview: true,
  useCleanupModel: false,
  dictationAgentMode: 'providers',
  dictationAgentProvider: 'openai',
  dictationAgentModel: 'gpt-5.5',
  chatAgentMode: 'providers',
  chatAgentProvider: 'openai',
  chatAgentModel: 'gpt-5.5',
};

let desktop: VirtualDesktop;
let providers: ProviderServer;
let cloud: Awaited<ReturnType<typeof startStandInCloud>>;
let nextOpened: () => Promise<string>;
let orvane: Orvane;
let pill: Page;
let speech: string;
/**
 * Grows over the whole run, so tests look at its last entry only.
 */
const questions: ModelQuestion[] = [];

/** It knows the day only from the notes. */
function reply(question: ModelQuestion): ModelReply {
  questions.push(question);
  // The order of the cases matters. A question about the oak first gets a request to search the
  // notes, and once a result is there, the answer depends on what was found. So the answer with
  // Thursday shows that the search reached the note and its result came back to the model. Other
  // questions are echoed by their first line, because the application may add context below it.
  const [found] = question.toolResults;
  if (question.user.includes('greeting')) return { text: 'Here is a greeting for you:\n\n**Good morning!**' };
  if (question.user.includes('farewell')) return { text: 'See you on Sunday. Bye, Anna!' };
  if (!question.user.includes('oak')) return { text: `You asked: ${question.user.split('\n')[0]}` };
  if (!found) return { toolCall: { name: 'search_notes', input: { query: 'oak' } } };
  return { text: found.includes('Thursday') ? ANSWER : 'I found nothing.' };
}

/**
 * The environment stands last, so it replaces one given in the options.
 */
const launch = (options: LaunchOptions = {}) =>
  launchOrvane(desktop, {
    ...options,
    env: { ...providers.env, ...cloud.env, ORVANE_LOG_LEVEL: 'debug', VOICE_AGENT_KEY: ASSISTANT_KEY },
  });

beforeAll(async () => {
  // On Xfce an empty window of the desktop's own calls itself active at all times
  const xfce = { windowManager: 'xfwm4', compositor: false };
  [desktop, providers] = await Promise.all([
    startVirtualDesktop({ ...xfce, sound: true }),
    startProviderServer(),
  ]);
  cloud = await startStandInCloud();
  nextOpened = playBrowser(desktop);
  // Must be in place before the first question is asked.
  providers.world.reply = reply;
  speech = join(desktop.home, 'speech.wav');
  await desktop.run('flite', ['-voice', 'rms', '-t', 'Good morning.', '-o', speech]);
  mkdirSync(PICTURES, { recursive: true });
  orvane = await launch();
  await orvane.bridge.saveOpenAIKey(KEYS.openai);
  await orvane.bridge.saveDeepgramKey(KEYS.deepgram);
  // The one source of the delivery day; the question about the oak cannot be answered without it.
  await orvane.bridge.saveNote('Timber order', 'Northlight delivers the oak on Thursday.');
  pill = await orvane.window('pill');
  await orvane.choose(SETTINGS);
});
// Runs after each test, so a request that a server objects to fails the test even if the screen
// looked right. Nothing here empties the lists, so an entry can fail later tests too.
afterEach(() => expect([...providers.world.complaints, ...cloud.world.complaints]).toEqual([]));
// The question marks let the cleanup run when the setup failed halfway.
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop(), cloud?.stop()]);
});

/** The whole screen, in both themes. */
async function look(name: string, ...pages: Page[]): Promise<void> {
  // Light comes last, so the pages stay light afterwards.
  for (const theme of ['dark', 'light']) {
    // Switches every page before the one picture is taken, so that windows side by side show the
    // same theme.
    for (const page of pages)
      await page.evaluate(`document.documentElement.classList.toggle('dark', ${theme === 'dark'})`);
    await delay(400); // colours fade
    await desktop.screenshot(join(PICTURES, `${name}-${theme}.png`));
  }
}

const transcriptIn = (page: Page) => page.getByRole('log', { name: 'Preview' });
const panelOf = (page: Page) => page.getByRole('region', { name: 'Voice Assistant' });
/**
 * The width of the pill's window when no card or panel is open.
 */
const untilSmall = (page: Page) => untilTrue(page, 'innerWidth === 208');

function ask(words: string): Promise<number> {
  // The server answers with these words whatever the sound says, so they must be set before the
  // sound is played. The number that comes back is a place in the log, from which to wait for what
  // follows.
  providers.world.heard = words;
  return orvane.say(speech, ASSISTANT_KEY);
}

/** Leaves the dictation running, with its first word on the card. */
async function beginDictation(shownIn: Page): Promise<number> {
  providers.world.heard = DICTATED;
  // Taken before the key is pressed, so that neither an earlier dictation's lines count nor this
  // one's are missed.
  const from = orvane.log.length;
  await desktop.key('F8');
  // Speaks only once the stream is open, or the start of the sound could be lost.
  await orvane.waitFor('Streaming start timing', from);
  await desktop.speak(speech);
  await transcriptIn(shownIn).getByText('Tomorrow').waitFor();
  return from;
}

// Has to run first, since later tests open the panels and thereby load their code.
it('starts without the code of either panel', async () => {
  const loaded = await pill.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
  expect(loaded.filter((name) => /VoicePanels|AssistantChatPanel|Markdown|useChat/.test(name))).toEqual([]);
});

it('shows the words of a streamed dictation above the pill, and gives the room back afterwards', async () => {
  const closeField = await openTextField(desktop);
  const from = await beginDictation(pill);
  // The stand-in tells only the first word before the end
  await orvane.bridge.updateDictationPreview(DICTATED);
  await transcriptIn(pill).getByText(DICTATED).waitFor();
  // No hidden rest to scroll to: the card has grown until the whole text fits.
  await expect
    .poll(() => transcriptIn(pill).evaluate((words) => words.scrollHeight - words.clientHeight))
    .toBe(0);
  await look('live-transcript', pill);
  await pill.getByRole('button', { name: 'Collapse transcript' }).click();
  await untilSmall(pill);
  await pill.getByRole('button', { name: 'Preview' }).click();
  await transcriptIn(pill).getByText(DICTATED).waitFor();
  await desktop.key('F8');
  await orvane.waitFor('Paste successful', from);
  expect(await closeField()).toBe(DICTATED);
  await untilSmall(pill);
});

it('writes an answer where the caret stands, and shows no panel for it', async () => {
  const closeField = await openTextField(desktop);
  // The question is asked first, as the argument; its place in the log then bounds the wait.
  await orvane.waitFor('Paste successful', await ask('Write a greeting'));
  // The model sent an introduction and bold marks around the greeting. Neither may reach the
  // field.
  expect(await closeField()).toBe('Good morning!');
  await pill.getByRole('button', { name: 'F8' }).waitFor();
  await untilSmall(pill); // the card with the order has gone, and no panel has come
});

it('writes what was dictated before an order, and the answer behind it', async () => {
  const closeField = await openTextField(desktop);
  providers.world.heard = 'See you on Sunday. Hey Orvane, write a farewell.';
  const from = await orvane.say(speech);
  await orvane.waitFor('Paste successful', from);
  // Searches from one character behind the start of the last match, so that the first paste is not
  // taken for the second.
  await orvane.waitFor('Paste successful', orvane.log.lastIndexOf('Paste successful') + 1);
  // The model's reply repeats the dictated sentence, yet the field must hold it just once.
  expect(await closeField()).toBe('See you on Sunday. Bye, Anna!');
});

it('answers about what is marked in a terminal, and copies nothing', async () => {
  await desktop.run('sh', ['-c', 'printf "copied before" | xsel --input --clipboard']);
  // `cat` waits for input and so keeps the terminal open after its forty lines.
  const shell = ['sh', '-c', 'yes "error 404" | head -n 40; exec cat'];
  const terminal = desktop.start('xterm', ['-T', 'Errors', '-e', ...shell]);
  const window = await desktop.window('Errors');
  await desktop.run('xdotool', ['windowactivate', '--sync', window]);
  // Three clicks mark a whole line, which X11 offers as the primary selection, apart from the
  // clipboard.
  const mark = async () => {
    const line = ['mousemove', '--window', window, '20', '100'];
    await desktop.run('xdotool', [...line, 'click', '--repeat', '3', '1']);
    return desktop.run('xsel', ['--output', '--primary']);
  };
  // The window may exist before its lines are drawn. A second between the tries keeps their clicks
  // from adding up to one longer series.
  await expect.poll(mark, { interval: 1000 }).toContain('error 404');
  await ask('What does it mean?');
  await panelOf(pill).getByText('You asked: What does it mean?').waitFor();
  expect(questions.at(-1)?.user).toContain('error 404');
  expect(await orvane.bridge.readClipboard()).toBe('copied before');
  terminal.kill();
  // Ends this conversation, so that later questions do not join it. The count of messages further
  // down depends on that.
  await panelOf(pill).getByRole('button', { name: 'New conversation' }).click();
  await desktop.key('Escape');
  await untilSmall(pill);
});

it('stops a command that thinks unseen at Escape in any program, and hears a dictation meanwhile', async () => {
  const closeField = await openTextField(desktop);
  // Settles when the request has reached the server, while the request itself gets a promise that
  // stays open. The command is thus surely thinking when the dictation begins.
  const thinking = new Promise<void>((resolve) => {
    providers.answerNext(/openai/, () => {
      resolve();
      return new Promise(() => undefined);
    });
  });
  await Promise.all([thinking, ask('Think for ever')]);
  // Changed only after the command was heard, because both share this one value.
  providers.world.heard = 'Meanwhile.';
  await orvane.waitFor('Watching the field', await orvane.say(speech));
  // The dictation is finished by now, so Escape has just the command left to stop.
  await desktop.key('Escape');
  await pill.getByRole('button', { name: 'F8' }).waitFor();
  expect(await closeField()).toBe('Meanwhile.');
});

it('answers a spoken question from the notes, and goes on by voice and by keys', async () => {
  const panel = panelOf(pill);
  // It stands there for two seconds only
  await Promise.all([panel.getByText('Search notes').waitFor({ timeout: 60_000 }), ask(QUESTION)]);
  await look('assistant-searching', pill);
  await panel.getByRole('button', { name: 'Close' }).waitFor();
  // Marks the word by a double click, which attaches it to the next question.
  await panel.getByText('Thursday').dblclick();
  await panel.getByText('Selected text added').waitFor();
  await look('assistant-answer', pill);

  await ask('Make it later');
  await panel.getByText('You asked: Make it later').waitFor();
  expect(questions.at(-1)?.user).toContain('"selectedText":"Thursday"');

  // The typed keys go to whatever has the focus, so the field must be enabled and focused first.
  await panel.locator('textarea:enabled:focus').waitFor();
  await desktop.run('xdotool', ['type', 'Thanks\n']);
  await panel.getByText('You asked: Thanks').waitFor();
  // Messages in each conversation. The last has six: three questions, about the oak, the change
  // and the thanks, with an answer to each.
  const stored = () =>
    orvane.rows('SELECT COUNT(*) AS messages FROM agent_messages GROUP BY conversation_id');
  // Behind the two that were written elsewhere, the one about a text, and the one that was never answered
  await expect
    .poll(stored)
    .toEqual([{ messages: 2 }, { messages: 2 }, { messages: 2 }, { messages: 1 }, { messages: 6 }]);
});

it('moves the panel by its head, and copies the answer', async () => {
  const place = () => pill.evaluate<[number, number]>('[screenX, screenY]');
  const [left, top] = await place();
  const head = panelOf(pill).locator('header');
  const { x = 0, y = 0 } = (await head.boundingBox()) ?? {};
  // A point on the screen: the window's place, plus the head's place in it, plus 150 and 15 pixels
  // to land inside the head.
  const grip = [left + x + 150, top + y + 15].map((pixels) => String(Math.round(pixels)));
  await desktop.run('xdotool', ['mousemove', ...grip]);
  // Waits until the page has noticed the pointer, so that the press surely meets the head.
  await expect.poll(() => head.evaluate((element) => element.matches(':hover'))).toBe(true);
  await pill.evaluate("addEventListener('mousedown', () => { window.isHeld = true })");
  await desktop.run('xdotool', ['mousedown', '1']);
  await untilTrue(pill, 'window.isHeld');
  // The service answers in order, so by now it looks where the pointer is, to follow it from there
  await orvane.bridge.getAppVersion();
  await delay(500);
  // The two dashes keep xdotool from reading the negative numbers as options.
  await desktop.run('xdotool', ['mousemove_relative', '--', '-200', '-50']);
  await expect.poll(place).toEqual([left - 200, top - 50]);
  await desktop.run('xdotool', ['mouseup', '1']);

  const answer = panelOf(pill).getByText('You asked: Thanks');
  const firstWord = { position: { x: 10, y: 10 } };
  // Ten pixels in lies the first word, so the double click marks "You" and the menu can copy just
  // that.
  await answer.dblclick(firstWord);
  await answer.click({ ...firstWord, button: 'right' });
  // No page can look into the shell's menu, which opens at the pointer
  await pill.locator('html > div').waitFor({ state: 'attached' });
  // 30 pixels right and 20 down from where the menu opened, which hits its entry. The click is
  // forced, since Playwright would otherwise wait for the covered answer to become free.
  await answer.click({ position: { x: 40, y: 30 }, force: true });
  await expect.poll(() => orvane.bridge.readClipboard()).toBe('You');
  await panelOf(pill).getByRole('button', { name: 'Copy to clipboard' }).click();
  await expect.poll(() => orvane.bridge.readClipboard()).toBe('You asked: Thanks');
});

it('dictates into another program beside the open panel, on a second pill', async () => {
  const agentPill = await orvane.window('agent-dictation-pill');
  const closeField = await openTextField(desktop);
  const from = await beginDictation(agentPill);
  await look('assistant-with-agent-pill', pill, agentPill);
  // Stops by the mouse, where the first dictation stopped by its key.
  await agentPill.getByRole('button', { name: 'Recording...' }).click();
  await orvane.waitFor('Paste successful', from);
  expect(await closeField()).toBe(DICTATED);

  await panelOf(pill).getByRole('button', { name: 'Close' }).click();
  await untilSmall(pill);
});

it("opens from the pill's menu on its last answer, and gives the keys back at Escape", async () => {
  // Opened first, so that there is a program to which the focus can return.
  const closeField = await openTextField(desktop);
  await pill.getByRole('button', { name: 'F8' }).click({ button: 'right' });
  await pill.getByRole('menuitem', { name: 'Ask assistant' }).click();
  await panelOf(pill).getByText('You asked: Thanks').waitFor();
  await panelOf(pill).getByRole('button', { name: 'New conversation' }).click();
  await panelOf(pill).getByText('Summarize my recent notes').waitFor();
  await look('assistant-empty', pill);
  await desktop.key('Escape');
  await untilSmall(pill);
  // Sent to the desktop and not to a page, so the word arrives in the field only if the panel gave
  // up the keyboard.
  await desktop.run('xdotool', ['type', 'back']);
  expect(await closeField()).toBe('back');
});

it('keeps a chat of the control panel over a restart', async () => {
  async function openChats(): Promise<Page> {
    await orvane.quit();
    const settings = { cloudTranscriptionProvider: 'openai', cloudTranscriptionModel: 'gpt-transcribe' };
    // Sets the shared variable, so that the cleanup ends the application that is running now.
    orvane = await launch({ panel: true, settings });
    // This desktop has no keychain
    await orvane.bridge.saveOpenAIKey(KEYS.openai);
    const page = await orvane.window('control-panel');
    await page.getByRole('button', { name: 'Chat', exact: true }).click();
    return page;
  }
  let page = await openChats();
  providers.world.heard = 'the oak?';
  await page.getByRole('button', { name: 'Transcribe' }).click();
  await page.getByRole('button', { name: 'Stop' }).waitFor();
  await desktop.speak(speech);
  await look('chat-voice-draft', page);
  await page.getByRole('button', { name: 'Stop' }).click();
  // The words arrive as a draft and are not sent, which leaves room to type in front of them.
  await expect.poll(() => page.locator('textarea:focus').inputValue()).toBe('the oak?');
  // Puts the caret before the draft; with what is typed next, it reads "What about the oak?".
  await page.keyboard.press('Home');
  await page.keyboard.type('What about ');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Open note' }).waitFor();
  await page.locator('.chat-row', { hasText: 'Thursday' }).waitFor();

  // A new process, so what it shows from here on must come from storage.
  page = await openChats();
  await page.getByRole('button', { name: 'What about the oak?' }).click();
  const messages = page.getByRole('region', { name: 'Messages' });
  await messages.getByText('Found 1 note for "oak"').waitFor();
  await messages.getByText('Thursday').waitFor();

  await page.keyboard.press('ArrowDown');
  await messages.getByText('You asked: Thanks').waitFor();
  await page.keyboard.press('Control+n');
  await page.locator(':is(input, textarea):focus').waitFor();
  await page.getByRole('button', { name: 'What about the oak?' }).click();

  await page
    .locator('.chat-row', { hasText: 'Write a greeting' })
    .getByRole('button', { name: 'Actions' })
    .click();
  await page.getByRole('menuitem', { name: 'Archive' }).click();
  await page.getByRole('button', { name: 'Archived' }).click();
  // The archive holds a single chat, so one button matches.
  await page.getByRole('button', { name: 'Actions' }).click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await page.getByRole('button', { name: 'Confirm' }).click();
  // Counting does not wait, so the list must be back first. Six conversations less the deleted one
  // leave five.
  await page.getByRole('button', { name: 'What about the oak?' }).waitFor();
  expect(await page.locator('.chat-row').count()).toBe(5);

  await messages.getByRole('button', { name: 'Timber order' }).click();
  await page.getByText('Northlight delivers the oak on Thursday.').first().waitFor();
});

it("answers about a note and sums it up through the maker's cloud", async () => {
  await orvane.quit();
  orvane = await launch({ panel: true, settings: { chatAgentModel: '' } });
  const page = await orvane.window('control-panel');
  // Several buttons can bear one name; the last in the document is pressed.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
  const chat = page.getByRole('region', { name: 'Chat' });
  const askAboutNote = async () => {
    await chat.getByRole('textbox').fill('Which day?');
    await page.keyboard.press('Enter');
  };
  // Friday stands in the transcript alone, not in the note's text. The server names the day only
  // if the transcript was sent along.
  const { note } = await orvane.bridge.saveNote('Sawmill', 'We spoke of the timber.', 'meeting');
  const said = { id: '1', text: 'The ash comes on Friday.', source: 'system', timestamp: 1 };
  await orvane.bridge.updateNote(note?.id ?? 0, { transcript: JSON.stringify([said]) });
  cloud.signsIn = 'ada@example.org';
  // Not awaited yet, because the sign-in ends only after the address it opens has been fetched,
  // which the next line does for the browser.
  const signedIn = orvane.bridge.accountSignIn();
  await fetch(await nextOpened());
  await signedIn;
  cloud.world.reply = ({ first }) => ({ text: first.includes('Friday') ? 'It is Friday.' : '?' });

  await page.getByText('Sawmill').filter({ visible: true }).first().click();
  await page.getByPlaceholder('Ask about this meeting').click();
  await askAboutNote();
  await chat.getByText('No chat model is set').first().waitFor();
  // The first question ended in a message and not in an answer. This choice lifts that, and the
  // question has to be asked again.
  await press('Use Orvane Cloud');
  await askAboutNote();
  await chat.getByText('It is Friday.').first().waitFor();
  await press('Close chat');

  await press('Generate summary');
  // The choice made for the chat does not cover summaries, so it is made once more here.
  await press('Use Orvane Cloud');
  await press('Generate summary');
  await expect
    .poll(() => orvane.rows("SELECT enhanced_content FROM notes WHERE title = 'Sawmill'"))
    .toEqual([{ enhanced_content: 'It is Friday.' }]);
  // Exactly two requests, one for each purpose: the attempts before the choice sent nothing to the
  // cloud's models.
  const asked = cloud.received?.filter(({ url }) => url.pathname.includes('/ai/')) ?? [];
  expect(asked.map(({ headers }) => headers.get('x-orvane-purpose'))).toEqual(['chat', 'summary']);
});

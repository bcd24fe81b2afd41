// Whoever replaces a text that the user has written leaves it where he finds it.
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { McpConfig } from '../../src/shared/bridge/applicationRecords.ts';
import { KEYS } from '../servers/providers/accounts.ts';
import { type ProviderServer, startProviderServer } from '../servers/providers/providerServer.ts';
import { type Hands, handsOn } from './hands.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

/**
 * Starts with a space because it is typed straight after the text that is there. The tests
 * recognise the user's version by its end, "before May.", so no replacement text may contain that.
 */
const OWN_WORDS = ' He agreed that we pay nothing before May.';

let desktop: VirtualDesktop;
let providers: ProviderServer;
let orvane: Orvane;
let panel: Page;
let hands: Hands;
let tool: McpConfig['mcpServers']['orvane'];

beforeAll(async () => {
  [desktop, providers] = await Promise.all([startVirtualDesktop({ sound: true }), startProviderServer()]);
  orvane = await launchOrvane(desktop, {
    panel: true,
    env: providers.env,
    storage: { notesOnboardingComplete: 'true' },
    settings: {
      noteFormattingMode: 'providers',
      noteFormattingProvider: 'openai',
      noteFormattingModel: 'gpt-5.5',
      chatAgentMode: 'providers',
      chatAgentProvider: 'openai',
      chatAgentModel: 'gpt-5.5',
      noteFilesEnabled: true,
    },
  });
  await orvane.bridge.saveOpenAIKey(KEYS.openai);
  panel = await orvane.window('control-panel');
  panel.setDefaultTimeout(30_000);
  hands = handsOn(desktop, await desktop.window('orvane-control-panel'));
  await hands.click(panel.getByRole('navigation').getByRole('button', { name: 'Notes' }));
  // The same configuration that a user would copy into an AI tool. It tells the tests how to start
  // the command line and the tool server.
  const config: McpConfig = JSON.parse((await orvane.bridge.cliCopyMcpConfig()).config);
  tool = config.mcpServers.orvane;
});
afterAll(async () => {
  await orvane?.quit();
  await Promise.all([desktop?.stop(), providers?.stop()]);
});

const text = () => panel.getByRole('textbox', { name: 'Note text' });
/**
 * Takes the last match, since earlier offers to undo may still be on the page. The place narrows
 * the search to one region, such as the chat.
 */
const undo = (place: Pick<Page, 'getByRole'> = panel) =>
  hands.click(place.getByRole('button', { name: 'Undo', exact: true }).last());

/** Opens a note with a summary, and types into the shown text. */
async function writtenNote(title: string, fields: { content: string; enhanced_content?: string }) {
  // Saving takes a title and content; the update after it adds the summary, if there is one,
  // before the note is opened.
  const { note } = await orvane.bridge.saveNote(title, fields.content);
  const id = Number(note?.id);
  await orvane.bridge.updateNote(id, fields);
  await hands.click(panel.getByRole('treeitem', { name: title }).first());
  // Typing must wait until the new note is shown, or the words could land in the one that was open
  // before.
  await expect.poll(() => panel.getByRole('textbox', { name: 'Note title' }).inputValue()).toBe(title);
  await hands.click(text());
  await hands.keys('ctrl+End');
  await hands.type(OWN_WORDS);
  // Reads the note anew at each call and prefers the summary, as that is the text shown when there
  // is one. Without a summary it gives the content.
  const stored = async () => {
    const { content = '', enhanced_content = null } = (await orvane.bridge.getNote(id)) ?? {};
    return enhanced_content ?? content;
  };
  // The typed words must have been stored before another writer comes, since the tests are about
  // replacing exactly this text.
  await expect.poll(stored).toMatch(/before May\.$/);
  return { id, stored };
}

/** The texts that lie in Recently deleted under a note's name. */
async function keptOf(title: string): Promise<string[]> {
  // Finds copies by their title, such as "Diary (earlier version)", and reads each note for its
  // text. The result is a list, so that a test also notices a second copy.
  const deleted = await orvane.bridge.getDeletedNotes();
  const copies = deleted.filter((note) => note.title === `${title} (earlier version)`);
  const notes = await Promise.all(copies.map(({ id }) => orvane.bridge.getNote(id)));
  return notes.map((note) => note?.enhanced_content ?? note?.content ?? '');
}
/**
 * Stands in for a text inside toEqual, alone or in a list, and accepts whatever ends in the user's
 * words.
 */
const ownWords = expect.stringMatching(/before May\.$/);

it('an action, the chat, the command line and an AI tool leave the old text, and offer it back', async () => {
  const { args, command } = tool;
  const env = { ...desktop.env, HOME: desktop.home };
  // Four ways to overwrite a note, each given its number. The place says where the offer to undo
  // appears; without one it is looked for in the whole panel.
  const writers: Record<string, { write(id: number): Promise<unknown>; place?: Pick<Page, 'getByRole'> }> = {
    action: {
      async write() {
        // A useless answer is still a complete one, so it replaces the text, which is when the
        // user needs the old one back.
        providers.world.reply = () => ({ text: 'I am sorry, I cannot help with that.' });
        await hands.click(panel.getByRole('button', { name: 'follow-up email' }));
      },
    },
    chat: {
      async write(id) {
        const input = { id, content: 'The loan. He agreed that we pay nothing until then.' };
        // Answers by what is asked, as the chat makes several requests. The one with the quoted
        // sentence in its system text gets "yes"; otherwise the first answer calls the tool that
        // changes the note, and once there is a result of the tool the answer is the closing word.
        providers.world.reply = ({ system, toolResults }) => {
          if (system.includes("Go by the user's own words alone")) return { text: 'yes' };
          return toolResults.length > 0
            ? { text: 'Corrected.' }
            : { toolCall: { name: 'update_note', input } };
        };
        await hands.click(panel.getByPlaceholder('Ask anything...'));
        await panel.getByRole('region', { name: 'Chat' }).getByRole('textbox').fill('Correct the typos');
        await hands.keys('Return');
        await panel.getByText('Corrected.').first().waitFor();
      },
      place: panel.getByRole('region', { name: 'Chat' }),
    },
    shell: {
      // Runs the configured command with its last argument replaced by a notes command, so the
      // change comes from a separate process.
      write: (id) =>
        promisify(execFile)(
          command,
          [...args.slice(0, -1), 'notes', 'update', String(id), '--enhanced-content', 'Short'],
          { env },
        ),
    },
    tool: {
      // Starts the configured server as a process of its own and speaks to it over its standard
      // input and output. Closing the client ends that connection before the note is checked.
      async write(id) {
        const client = new Client({ name: 'test', version: '1' });
        await client.connect(new StdioClientTransport({ ...tool, env }));
        await client.callTool({ name: 'notes_update', arguments: { id, enhanced_content: 'Short' } });
        await client.close();
      },
    },
  };
  // One after the other, because they share the panel, the pointer and the provider's reply. A
  // title of its own, such as "Bank, chat", keeps the kept copies of one writer apart from those
  // of the next.
  for (const [name, { write, place }] of Object.entries(writers)) {
    const title = `Bank, ${name}`;
    const { id, stored } = await writtenNote(title, { content: 'Mine', enhanced_content: 'The loan.' });
    await write(id);
    await expect.poll(stored, { message: name }).not.toMatch(/before May/);
    expect(await keptOf(title), name).toEqual([ownWords]);
    await undo(place);
    // Undo has to reach both the stored note and the text on the screen, so the two are checked
    // separately.
    await expect.poll(stored, { message: name }).toEqual(ownWords);
    await text().getByText('before May').waitFor();
  }
});

it('a long text that was marked and went with one key can be restored', async () => {
  // Twenty times 31 characters make a text of 620, to which the user's words are added. There is
  // no summary, so the content is what is shown and stored.
  const { stored } = await writtenNote('Diary', { content: 'We moved the long bench first. '.repeat(20) });
  await hands.keys('ctrl+a');
  // The key replaces the whole marked text in one step, with no other writer involved.
  await hands.type('x');
  await expect.poll(stored).toBe('x');
  expect(await keptOf('Diary')).toEqual([ownWords]);
  await hands.click(panel.getByRole('treeitem', { name: /^Recently deleted/ }));
  await hands.click(panel.getByRole('button', { name: 'Restore Diary (earlier version)' }));
  await panel.getByRole('treeitem', { name: 'Diary (earlier version)' }).waitFor();
});

it('a summary that the limit cut off replaces nothing until the user wants it', async () => {
  const { stored } = await writtenNote('Cut', { content: 'Mine', enhanced_content: 'The loan.' });
  providers.world.reply = () => ({ text: 'Half of the summ', cutOff: true });
  await hands.click(panel.getByRole('button', { name: 'follow-up email' }));
  await panel.getByText('The model reached its length limit before the end.').waitFor();
  // Read once and not polled: when the notice is on the screen, the stored text must still be the
  // user's.
  expect(await stored()).toEqual(ownWords);
  await hands.click(panel.getByRole('button', { name: 'Discard' }));
  await text().getByText('before May').waitFor();
});

it('what another program has written into a note’s file stays there', async () => {
  const { id } = await writtenNote('Recipe', { content: 'Soup.' });
  const folder = join(desktop.home, '.config/Orvane/notes/Personal');
  // The file's name is made of the note's number and its title in lower case.
  const file = join(folder, `${id}-recipe.md`);
  const read = (path: string) => readFileSync(path, 'utf8');
  await expect.poll(() => read(file)).toContain('before May');
  // Changes the file behind the application's back, after it has written the typed words there.
  // The next typing makes it write again and so meet the foreign change.
  writeFileSync(file, `${read(file)}\n\nMore salt.\n`);
  // Needs no click, as the cursor still stands at the end of the text from the typing before.
  await hands.type(' Bread.');
  await expect.poll(() => read(file)).toMatch(/Bread\.$/);
  // The foreign lines are kept in a second file beside the note's own, which then ends with the
  // newly typed word.
  expect(readdirSync(folder)).toContain('recipe (changed elsewhere).md');
  expect(read(join(folder, 'recipe (changed elsewhere).md'))).toContain('More salt.');
});

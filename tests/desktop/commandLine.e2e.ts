/*
 * Drives a running Orvane from outside, through the shell command that its settings install and
 * through the tool server that an AI client starts. Both are checked against the state of the
 * application, which the tests also read and change over its own bridge. The tests share one
 * desktop and one home, so notes and snippets of earlier tests are still there in later ones. The
 * last test restarts the application and ends by spoiling its bridge file, so nothing that needs
 * the command can follow it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { type ClientCapabilities, ElicitRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import type { McpConfig } from '../../src/shared/bridge/applicationRecords.ts';
import { HUMAN_SPEECH } from '../data/uploads.ts';
import { installSmallRecogniser } from '../servers/installSmallRecogniser.ts';
import { launchOrvane, type Orvane } from './orvane.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

let desktop: VirtualDesktop;
let orvane: Orvane;
const at = (...path: string[]) => join(desktop.home, ...path);
const bridgeFile = () => at('.orvane/cli-bridge.json');

/**
 * Starts the application on the folders below the test's home and returns only once its log
 * reports the bridge, as no command gets an answer before. It replaces the shared orvane, so
 * afterAll quits the instance started last.
 */
async function launch(): Promise<void> {
  const env = { ORVANE_RESOURCES: at('resources'), ORVANE_CACHE_ROOT: at('models'), SHELL: '/bin/sh' };
  orvane = await launchOrvane(desktop, { panel: true, env });
  await orvane.waitFor('CLI bridge started');
}

/** In a shell in the user's home. */
async function typed(line: string) {
  // The settings install the command for the user, so its folder has to be put on the path here.
  const env = { ...desktop.env, PATH: `${at('.local/bin')}:${desktop.env.PATH}` };
  const shell = spawn('sh', ['-c', line], { env, cwd: desktop.home });
  // Both streams are read while the process runs. Waiting for its end first could block for good,
  // since a process stops at a full pipe until someone reads it. The first value of the close
  // event is the exit code.
  const [out, error, [code]] = await Promise.all([
    text(shell.stdout),
    text(shell.stderr),
    once(shell, 'close'),
  ]);
  return { code, out, error };
}
/**
 * For commands that should succeed: an empty or unreadable answer makes JSON.parse throw and so
 * fails the test.
 */
const answerTo = async (line: string) => JSON.parse((await typed(line)).out);

beforeAll(async () => {
  desktop = await startVirtualDesktop();
  await installSmallRecogniser(at('resources'));
  mkdirSync(at('models/whisper-models'), { recursive: true });
  // The model named base is an empty file here, below the folder that launch passes as
  // ORVANE_CACHE_ROOT.
  writeFileSync(at('models/whisper-models/ggml-base.bin'), '');
  await launch();
  const page = await orvane.window('control-panel');
  page.setDefaultTimeout(60_000);
  await page.getByRole('button', { name: 'Settings', exact: true }).click();
  await page.locator('[data-section-id=advanced]').click();
  await page.getByRole('button', { name: 'Install', exact: true }).click();
  // This button appears when the command is installed; before that the shell would not find it.
  await page.getByRole('button', { name: 'Uninstall' }).waitFor();
});
afterAll(async () => {
  await orvane?.quit();
  await desktop.stop();
});

it('writes, finds and reads notes, and transcribes a file', async () => {
  const { id } = await answerTo('orvane notes create --title "Zebra crossing" --content "Black & white"');
  // One word is in the title and the other in the content, both in another case or place than
  // typed. An array in toMatchObject must have the same length, so this is the only hit.
  expect(await answerTo('orvane notes search zebra white --limit 3')).toMatchObject([{ id, labels: [] }]);
  // Only the title is given, so the content must stay.
  await typed(`orvane notes update ${id} --title Straße`);
  expect(await answerTo(`orvane notes get ${id}`)).toMatchObject({
    title: 'Straße',
    content: 'Black & white',
  });
  // A value may begin with a dash without being taken for an option. A dash alone is different: it
  // stands for the standard input, as in the next command.
  expect(await answerTo('orvane notes create --title "-5 degrees" --content "- milk"')).toMatchObject({
    title: '-5 degrees',
    content: '- milk',
  });
  // The line break that echo adds is not part of the title, whereas content read this way keeps
  // its last one, as the long note below shows.
  expect((await answerTo('echo Maple | orvane notes create --title -')).title).toBe('Maple');
  // Without a title, the search names the note by its first line, without the heading mark.
  const { id: nameless } = await answerTo('orvane notes create --content "# Buy oak"');
  expect(await answerTo('orvane notes search oak')).toMatchObject([{ id: nameless, name: 'Buy oak' }]);
  expect(await typed(`orvane notes delete ${nameless}`)).toEqual({ code: 0, out: '', error: '' });
  // These lines are about 289 kB, more than a pipe holds at once, so the command has to read its
  // input in several pieces up to the end.
  const long = await answerTo('seq 50000 | orvane notes create --title Long --content -');
  expect(long.content).toMatch(/\n50000\n$/);
  // Only the first equals sign separates trigger and replacement: "sum=1+1=2" gives "sum" and
  // "1+1=2".
  expect((await answerTo('orvane snippets update --add "sum=1+1=2" --add sig=Bo')).snippets).toEqual([
    { trigger: 'sum', replacement: '1+1=2' },
    { trigger: 'sig', replacement: 'Bo' },
  ]);
  copyFileSync(HUMAN_SPEECH.file, at('my talk.wav'));
  expect(await answerTo('orvane transcribe "my talk.wav" --model base')).toMatchObject({
    text: expect.stringContaining(HUMAN_SPEECH.words),
    provider: 'whisper',
  });
});

// Each row holds the line, its exit code, and a part of the output and of the error text. The code
// is 0 for help, 1 when a well-formed command fails, and 2 when the line itself is wrong. An empty
// string means that nothing at all may be written there.
it.each([
  ['orvane --help', 0, 'notes search <words>', ''],
  ['orvane notes list --help', 0, '--folder-id <number>', ''],
  ['orvane notes get 999', 1, '', 'Note 999 not found'],
  ['orvane transcribe /etc/passwd --model base', 1, '', 'The file holds no audio'],
  ['orvane', 2, '', 'A command is missing'],
  ['orvane help', 0, 'notes search <words>', ''],
  [
    'orvane notes frobnicate',
    2,
    '',
    "Unknown command 'notes frobnicate'. There are: notes list, notes search",
  ],
  ['orvane search oak', 2, '', "Unknown command 'search oak'. There are: notes search"],
  ['orvane notes delete ../transcriptions/1', 2, '', '<id> must be a positive integer'],
  ['orvane notes delete 1 2', 2, '', "Unexpected argument '2'"],
  ['orvane notes search', 2, '', '<words> is missing'],
  ['orvane notes list > /dev/full', 1, '', 'no space left'],
  ['orvane notes list --note-type meetings', 2, '', '--note-type must be one of personal, meeting, upload'],
  ['orvane notes update 1', 2, '', 'Nothing to change is given'],
  ['orvane notes create --title - --content -', 2, '', 'Only one text can be read from the standard input'],
  ['echo sound | orvane transcribe -', 1, '', 'No file at'],
  ['orvane notes list --colour red', 2, '', "Unknown option '--colour'"],
])('answers "%s" with %i', async (line, code, out, error) => {
  expect(await typed(line)).toEqual({
    code,
    out: out && expect.stringContaining(out),
    error: error && expect.stringContaining(error),
  });
});

it('lets an AI tool read a meeting, and asks the user before it shares a text or changes what dictations write', async () => {
  const { mcpServers }: McpConfig = JSON.parse((await orvane.bridge.cliCopyMcpConfig()).config);
  const asked: string[] = [];
  // Starts a tool server of its own for each client. A client that can be asked notes the question
  // and always declines, so a change that needs consent must never get through.
  async function connect(capabilities: ClientCapabilities) {
    const client = new Client({ name: 'test', version: '1' }, { capabilities });
    if (capabilities.elicitation)
      client.setRequestHandler(ElicitRequestSchema, async ({ params }) => {
        asked.push(params.message);
        return { action: 'decline' };
      });
    // The server gets the home of the test's desktop, where the bridge file lies.
    await client.connect(new StdioClientTransport({ ...mcpServers.orvane, env: { HOME: desktop.home } }));
    onTestFinished(() => client.close());
    return async (name: string, values = {}): Promise<string> =>
      Object((await client.callTool({ name, arguments: values })).content)[0].text;
  }
  const call = await connect({ elicitation: {} });
  const { note } = await orvane.bridge.saveNote('Timber', '', 'meeting');
  const id = note?.id ?? 0;
  const line = { speaker: 'speaker_0', speakerName: 'Jonas', speakerStatus: 'locked', source: 'system' };
  // Two pieces of one speaker, at 0 and 4, which transcripts_get joins to a single line under the
  // time of the first.
  const lines = ['We need', 'forty boards.'].map((text, at) => ({ ...line, text, timestamp: at * 4 }));
  await orvane.bridge.updateNote(id, { transcript: JSON.stringify(lines) });
  // The note only tells that there is a transcript; its text has to be fetched by a call of its
  // own.
  const read = JSON.parse(await call('notes_get', { id }));
  expect([read.has_transcript, read.transcript]).toEqual([true, undefined]);
  expect(JSON.parse(await call('transcripts_get', { id }))).toMatchObject({
    lines: 'Jonas [00:00]: We need forty boards.',
    parts: 1,
  });

  const change = { add: [{ trigger: 'my account', replacement: 'DE00 6666' }] };
  expect(await call('snippets_update', change)).toContain('The user said no');
  // Taking the questions out with splice leaves the list empty, so the next check sees only what
  // was asked since.
  expect(asked.splice(0)).toEqual([expect.stringContaining('+ my account → DE00 6666')]);

  const { id: said = 0 } = await orvane.bridge.saveTranscription('The letter to Anna');
  for (const name of ['transcriptions_delete', 'transcriptions_delete_audio'])
    expect(await call(name, { id: said })).toContain('The user said no');
  // The s flag lets the dot cross line breaks between the question and the dictated text.
  expect(asked.splice(0)).toEqual([
    expect.stringMatching(/^Delete this dictation .*for good.*The letter to Anna$/s),
    expect.stringMatching(/^Delete the recording .*The letter to Anna$/s),
  ]);
  expect((await orvane.bridge.getTranscriptions(1))[0]).toMatchObject({ id: said });
  // This client does not offer to ask its user, so a change that needs a yes is refused instead of
  // being made silently.
  const withoutAsking = await connect({});
  expect(await withoutAsking('dictionary_update', { add: ['Evil'] })).toContain("needs the user's yes");
  // Both have read the note; who writes later would replace what the other one added
  await withoutAsking('notes_get', { id });
  // This write makes the other client's reading out of date, so its own write must fail. What was
  // read counts per connection.
  await call('notes_update', { id, content: 'Elm' });
  expect(await withoutAsking('notes_update', { id, content: 'Ash' })).toContain(
    'has changed since you read it',
  );
  // Reading again shows this client the other one's text, and then its write, which keeps "Elm",
  // is accepted.
  await withoutAsking('notes_get', { id });
  expect(await withoutAsking('notes_update', { id, content: 'Elm\nAsh' })).toContain('"title":"Timber"');
  expect(await orvane.bridge.getNote(id)).toMatchObject({ content: 'Elm\nAsh' });
  // The refusals above are checked in the stored data too, not just in the answers.
  expect(JSON.stringify(await orvane.bridge.getSnippets())).not.toContain('6666');
  expect(await orvane.bridge.getDictionary()).not.toContain('Evil');
});

it("serves an AI tool that has the settings' configuration, also after a restart", async () => {
  const { mcpServers }: McpConfig = JSON.parse((await orvane.bridge.cliCopyMcpConfig()).config);
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(new StdioClientTransport({ ...mcpServers.orvane, env: { HOME: desktop.home } }));
  onTestFinished(() => client.close());
  // Returns whether the call failed, and its first text. A successful answer may leave isError
  // out, hence the default.
  const call = async (name: string, values = {}) => {
    const { content, isError = false } = await client.callTool({ name, arguments: values });
    return [isError, Object(content)[0].text];
  };
  const { tools } = await client.listTools();
  // A tool that is added or removed has to change this number.
  expect(tools).toHaveLength(24);
  expect(
    tools
      .filter(({ name }) => name.includes('delete'))
      .map(({ annotations }) => annotations?.destructiveHint),
  ).toEqual([true, true, true]);
  const [, created] = await call('notes_create', { title: 'From a tool' });
  const { id } = JSON.parse(created);
  expect(await call('notes_get', { id: 999 })).toEqual([true, 'Note 999 not found']);
  expect(await call('notes_delete', { id: '1/../x' })).toEqual([true, expect.stringContaining('validation')]);

  // Kept for the end of the test, where it plays the file of a run that did not clean up.
  const leftOver = readFileSync(bridgeFile());
  await orvane.quit();
  // The client stays connected while the application is away: it gets an error in words, and the
  // same connection has to work again after the launch.
  expect([existsSync(bridgeFile()), await call('health')]).toEqual([false, [true, 'Orvane is not running.']]);
  await launch();
  // With 1170 characters before the passage and 990 after it, the search must cut on both sides,
  // which the two ellipses below show.
  const content = `${'Much before. '.repeat(90)}Oak at last. ${'And after. '.repeat(90)}`;
  await call('notes_update', { id, content });
  const [failed, found] = await call('notes_search', { q: 'oak' });
  expect([failed, JSON.parse(found)]).toEqual([
    false,
    [
      {
        ...{ id, title: 'From a tool', note_type: 'personal', labels: [] },
        ...{
          folder_id: expect.any(Number),
          created_at: expect.stringMatching(/T.*[+-]\d\d:\d\d$/),
          updated_at: expect.any(String),
        },
        passage: expect.stringMatching(/^….*Oak at last.*…$/),
      },
    ],
  ]);
  // Thirty times 2173 characters make 65190, which notes_get hands out in three parts.
  const { id: long } = JSON.parse(
    (await call('notes_create', { title: 'Long', content: content.repeat(30) }))[1],
  );
  // Both parts are requested before either answer is awaited, so the server has two calls open at
  // once.
  const [first, last] = [1, 3].map((part) => call('notes_get', { id: long, part }));
  expect(JSON.parse((await first)?.[1])).toMatchObject({
    part: 1,
    parts: 3,
    content: expect.stringMatching(/^Much/),
  });
  expect(JSON.parse((await last)?.[1]).content).toMatch(/And after\. $/);
  // Goes past the helper, which returns only the first text: the hint about the limit is a second
  // one.
  const { content: listed } = await client.callTool({ name: 'notes_list', arguments: { limit: 1 } });
  expect(listed).toMatchObject([
    { text: expect.stringContaining('Long') },
    { text: 'A higher limit may show more.' },
  ]);
  // The application runs, but the file is from the run before it. The command must take such a
  // file for no application and end with 3, a code of its own.
  writeFileSync(bridgeFile(), leftOver);
  expect(await typed('orvane status')).toEqual({ code: 3, out: '', error: 'Orvane is not running.\n' });
});

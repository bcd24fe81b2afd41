import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer as createWebServer } from 'node:http';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { callBridge } from '../../../cli/callBridge.ts';
import type { BridgeFile } from '../../../shared/cli/cliProtocol.ts';
import { type CliRoute, cliRoutes } from '../../../shared/cli/cliRoutes.ts';
import { fakeHub } from '../../core/hub/testing/fakeHub.ts';
import { findAvailablePort, isPortAvailable } from '../../core/processes/ports.ts';
import { AudioStorageManager } from '../../storage/history/audioStorageManager.ts';
import { DictationArchive } from '../../storage/history/dictationArchive.ts';
import { createNotes } from '../../storage/notes/createNotes.ts';
import { idleNeighbours } from '../../storage/testing/idleNeighbours.ts';
import { storageTestBed } from '../../storage/testing/storageTestBed.ts';
import { startCliBridge } from './cliBridge.ts';
import { type RouteNeeds, routeHandlers } from './routeHandlers.ts';

const bed = storageTestBed();
/**
 * The id that the second note saved in a test gets. The transcript of that note counts as locked,
 * so a change to it is answered with 409.
 */
const BUSY_NOTE = 2;
/**
 * A function, so that the bed's folder is looked up at the time of the call.
 */
const bridgeFile = () => join(bed.userData, '.orvane', 'cli-bridge.json');

/** Far from the ports of a running application. */
const freePort = () => findAvailablePort(21_000 + (process.pid % 5000), 29_000);

/**
 * Starts a bridge with a home in the bed, so that the bridge file of the person running the tests
 * is left alone. Give `ports` to hold it to a range; otherwise it searches upwards from a free
 * port.
 */
async function setUp(ports?: [number, number]) {
  const { database, logger } = bed;
  const { hub, pushed } = fakeHub();
  const meetings = {
    ...idleNeighbours.meetings,
    isTranscriptLocked: (id: number) => id === BUSY_NOTE,
  };
  // Tests swap this answer for silence or for a promise that stays open, and read the language and
  // abort signal from its last call.
  const transcribe = vi.fn<RouteNeeds['transcribe']>(async () => ({ success: true, text: 'Heard' }));
  const handlers = routeHandlers({
    ...createNotes({ ...bed, neighbours: { ...idleNeighbours, meetings }, hub }),
    ...{ database, hub, transcribe, version: '1.2.3', archive: { read: () => null } },
    ...{ isRecording: () => false, isQueued: () => false, canRunPass: () => true },
    trash: {
      // Success means that the database did delete something, so deleting the same note a second
      // time becomes a 404.
      deleteNoteInternal: (id) => ({ id, success: database.deletedNotes.deleteNotes([id]).length > 0 }),
    },
    dictations: new DictationArchive({
      history: database.history,
      audio: new AudioStorageManager(bed),
      push: hub.push,
      logger,
    }),
    // One model that is there and is the default, and one that is not downloaded: enough to tell a
    // default choice, an unknown name and a missing download apart.
    listModels: () => [
      { provider: 'whisper', model: 'base', downloaded: true, default: true },
      { provider: 'nvidia', model: 'big', downloaded: false, default: false },
    ],
  });
  const bridge = await startCliBridge({
    handlers,
    logger,
    home: bed.userData,
    ports: ports ?? [await freePort(), 29_000],
  });
  // This also runs after tests that have stopped the bridge themselves. A second stop finds no
  // file of its own and closes a server that is already closed, which does no harm.
  onTestFinished(() => bridge.stop());
  // Read at once, as a later bridge in the same home overwrites the file with its own port and
  // token.
  const { port, token }: BridgeFile = JSON.parse(readFileSync(bridgeFile(), 'utf8'));
  // `request` is a method and a path with one space between them, so a space within a query has to
  // be written as "+". A string body goes out as it is, which lets a test send broken JSON such as
  // "{"; anything else is serialised, and undefined sends no body. `headers` can override the
  // token.
  async function ask(request: string, body?: unknown, headers: Record<string, string> = {}) {
    const [method, path] = request.split(' ');
    const response = await fetch(`http://127.0.0.1:${port}/v1/${path}`, {
      method,
      headers: { Authorization: `Bearer ${token}`, ...headers },
      body: typeof body === 'string' ? body : JSON.stringify(body),
    });
    // A 204 has an empty body, which is read as {} so that only the status is left.
    return { status: response.status, ...JSON.parse((await response.text()) || '{}') };
  }
  return { bridge, port, token, ask, pushed, transcribe };
}

it('publishes itself for this user alone on the first free port, and stops though a request is open', async () => {
  // Held by another server for the whole test, so that the bridge has to deal with a port in use.
  const taken = await freePort();
  const other = createServer().listen(taken, '127.0.0.1');
  onTestFinished(() => void other.close());
  await once(other, 'listening');
  // With a range of this one port there is nothing to fall back on. The start fails before any
  // folder is made, which is why the plain mkdirSync below can still create it.
  await expect(setUp([taken, taken])).rejects.toThrow(`No available ports in range ${taken}-${taken}`);
  mkdirSync(join(bed.userData, '.orvane'));
  // An older file that others may read. Writing into it in place would keep its mode 0o644, so the
  // 0o600 expected below shows that the file was replaced.
  writeFileSync(bridgeFile(), 'old', { mode: 0o644 });

  const { bridge, port, token, ask, transcribe } = await setUp([taken, 29_000]);
  // 32 random bytes make 64 hex digits. The mask drops the file type from the mode and leaves the
  // permissions.
  expect([port > taken, token.length, statSync(bridgeFile()).mode & 0o777]).toEqual([true, 64, 0o600]);
  // Never settles, so the request is still open when the bridge stops.
  transcribe.mockReturnValue(new Promise(() => undefined));
  // The catch is attached at once, since the connection breaks during `stop`, before anything
  // awaits this promise.
  const open = ask('POST transcribe', { path: bridgeFile() }).catch(() => 'cut');
  // Stopping sooner could cut the request before it has reached the transcriber, and then there
  // would be no signal to look at.
  await vi.waitFor(() => expect(transcribe).toHaveBeenCalled());
  await bridge.stop();
  expect([await open, existsSync(bridgeFile())]).toEqual(['cut', false]);
  // The lost connection has to end the work behind it too. The abort may come a little after
  // `stop` has resolved.
  await vi.waitFor(() => expect(transcribe.mock.lastCall?.[1].signal.aborted).toBe(true));
});

it("leaves another run's file, and does not listen without a file of its own", async () => {
  // Both share one home, so the file now holds what the second has published.
  const [first, second] = [await setUp(), await setUp()];
  await first.bridge.stop();
  expect(readFileSync(bridgeFile(), 'utf8')).toContain(second.token);
  // A folder in the place of the temporary file makes the publishing fail, after the server has
  // begun to listen.
  mkdirSync(`${bridgeFile()}.tmp`);
  // A range of one known port, so that the test can tell whether the failed start has given it
  // back. The closing is not awaited there, hence the poll.
  const port = await freePort();
  await expect(setUp([port, port])).rejects.toThrow();
  await expect.poll(() => isPortAvailable(port)).toBe(true);
});

it('is told from a stranger who has taken its port after a crash', async () => {
  // `callBridge` is given no path, so the home folder has to lead it to the bed's bridge file.
  vi.stubEnv('HOME', bed.userData);
  onTestFinished(() => void vi.unstubAllEnvs());
  const [, create] = cliRoutes.find(([command]) => command === 'notes create') as [string, CliRoute];
  const { bridge, port, token } = await setUp();
  // Shows that the call works while the bridge runs, so the refusal further down is not due to the
  // set-up.
  expect(await callBridge(create, { title: 'Private words' })).toMatchObject({ title: 'Private words' });

  // An orderly stop removes the file. Putting the same bytes back leaves what a crash would: a
  // port and token with no bridge behind them.
  const left = readFileSync(bridgeFile());
  await bridge.stop();
  writeFileSync(bridgeFile(), left);
  let heard = '';
  // Records the headers and body of whatever it is sent, and answers like a bridge that has
  // created a note. A successful status is therefore no proof of who is listening.
  const stranger = createWebServer(async (request, response) => {
    heard += JSON.stringify(request.headers);
    for await (const piece of request) heard += piece;
    response.end('{"data":{"id":1}}');
  });
  onTestFinished(() => void stranger.close().closeAllConnections());
  await once(stranger.listen(port, '127.0.0.1'), 'listening');
  await expect(callBridge(create, { title: 'Private words' })).rejects.toThrow('Orvane is not running.');
  // The caller must have found out before it sent either the token or the text of the note.
  expect([heard.includes(token), heard.includes('Private')]).toEqual([false, false]);
});

it.each(['Jonas: hello', '', '[]', '[{"text":""},{"text":"Hi"}]'])(
  'takes a note back as it handed it out, with the transcript %j and a new title',
  async (transcript) => {
    const { ask } = await setUp();
    const id = bed.database.notes.saveNote('Call', '').note?.id ?? 0;
    // Written straight to the database, because the route refuses a new transcript such as "Jonas:
    // hello" that is not a JSON list of lines.
    bed.database.notes.updateNote(id, { transcript });
    const { data } = await ask(`GET notes/${id}`);
    // Sends back every field it was given, as a program does that changes one of them. A
    // transcript that comes back unchanged has to pass, even in a form that would be refused as a
    // new one.
    expect(await ask(`PATCH notes/${id}`, { ...data, title: 'Call with Jonas' })).toMatchObject({
      status: 200,
      data: { title: 'Call with Jonas', transcript },
    });
  },
);

it('refuses a bad request with its reason, and changes nothing', async () => {
  const { ask, token } = await setUp();
  // "Free" becomes note 1 and "Busy" note 2, the one whose transcript is locked.
  for (const title of ['Free', 'Busy']) bed.database.notes.saveNote(title, '');
  const before = bed.database.noteLists.getNotes();
  // Some cases fix the order of the checks. An unknown path without a token gives 401 and not 404,
  // so the token comes first; a wrong method with a broken body gives 404 and not 400, so the
  // route is looked up before the body is parsed. A request with an Origin is refused even with
  // the right token. The body that is too large holds 8 << 20, or 8,388,608, characters.
  const cases: Array<
    [request: string, status: number, message: string, body?: unknown, headers?: Record<string, string>]
  > = [
    ['GET nowhere', 401, 'Unauthorized', undefined, { Authorization: '' }],
    ['GET health', 401, 'Unauthorized', undefined, { Authorization: `bearer ${token}` }],
    ['POST notes/create', 403, 'Forbidden', {}, { Origin: 'https://example.org' }],
    ['PATCH health', 404, 'Not found', '{'],
    ['POST notes/create', 400, 'Invalid JSON payload', '{'],
    ['POST notes/create', 400, 'Request body too large', { content: 'x'.repeat(8 << 20) }],
    ['POST notes/create', 400, "'title' must be a string", { title: { a: 1 } }],
    ['POST notes/create', 500, 'Folder not found', { folder_id: 99 }],
    ['GET notes/create', 404, 'Invalid note id'],
    ['GET notes/9', 404, 'Note 9 not found'],
    ['GET notes/list?limit=1.5', 400, "Query parameter 'limit' must be a positive integer"],
    ['GET notes/list?label=+Work', 404, "No label named ' Work'"],
    ['GET notes/search?q=++', 400, 'Search query is required'],
    ['PATCH notes/1', 400, "'transcript' must be a string", { transcript: [] }],
    ['PATCH notes/1', 400, "'content' must be a string", { content: null }],
    ['PATCH notes/1', 400, "'transcript' must be a JSON list of lines", { transcript: 'Jonas: hello' }],
    ['PATCH notes/1', 400, "'transcript' must be a JSON list of lines", { transcript: '[{"line":"Hi"}]' }],
    ['PATCH notes/1', 400, "'participants' must be a JSON list of people", { participants: 'Ana' }],
    ['POST notes/create', 400, "'note_type' must be personal, meeting or upload", { note_type: 'banana' }],
    ['PATCH notes/1', 500, 'Failed to write note', [1]],
    [
      'PATCH notes/2',
      409,
      "Note 2's transcript is being rebuilt. Try again when it's done.",
      { transcript: null },
    ],
    ['GET transcripts?include_deleted=yes', 400, "Query parameter 'include_deleted' must be 0 or 1"],
    ['GET transcripts/1', 404, 'Transcript 1 not found'],
    ['POST folders/create', 400, "'name' must be a string", { name: 5 }],
    ['POST folders/create', 500, 'A folder with that name already exists', { name: 'Personal' }],
    ['POST dictionary/update', 400, "'add' must be an array of strings", { add: 'x' }],
    ['POST dictionary/update', 400, 'Import at most 5000 terms at a time', { add: Array(5001).fill('x') }],
    [
      'POST snippets/update',
      400,
      "'add' must be an array of { trigger, replacement } strings",
      { add: [{ trigger: 'a', replacement: ' ' }] },
    ],
    ['POST transcribe', 404, 'No file at /no/such', { path: '/no/such' }],
    ['POST transcribe', 400, "'path' must point to a file, not a directory", { path: bed.userData }],
    ['POST transcribe', 400, "Unknown model 'x'. Available: base, big", { path: bridgeFile(), model: 'x' }],
    ['POST transcribe', 400, "Model 'big' is not downloaded", { path: bridgeFile(), model: 'big' }],
    ['DELETE transcriptions/7', 404, 'Transcription 7 not found'],
  ];
  // The request is passed to `expect` as its message, so that a failure names its case.
  for (const [request, status, message, body, headers] of cases) {
    expect(await ask(request, body, headers), request).toMatchObject({
      status,
      error: { message: expect.stringContaining(message) },
    });
  }
  // Compared once at the end, so a single case that wrote to a note or added one fails the test.
  expect(bed.database.noteLists.getNotes()).toEqual(before);
});

it('writes notes as a window does, and serves them with their labels', async () => {
  const { ask, pushed } = await setUp();
  const { labels, labelLinks } = bed.database;
  const folder = (await ask('POST folders/create', { name: 'Ideas' })).data;
  // An empty body is allowed here and gives a note with the default title and type.
  expect(await ask('POST notes/create', '')).toMatchObject({
    status: 201,
    data: { id: 1, title: 'Untitled Note', note_type: 'personal' },
  });
  await ask('POST notes/create', { title: 'Zebras', folder_id: folder.id });
  // The "ü" takes two bytes in UTF-8, so it would come back changed if the body were decoded
  // wrongly.
  expect((await ask('PATCH notes/2', { content: 'Streifen ü' })).data.content).toBe('Streifen ü');
  const labelId = labels.createLabel({ name: 'Work' }).label?.id ?? 0;
  // Both notes get the label and then note 1 has it rejected, so the two states can be asked for
  // separately.
  labelLinks.applyLabelToNotes([1, 2], labelId);
  labelLinks.rejectLabelOnNotes([1], labelId);

  const idsOf = async (query: string) =>
    (await ask(`GET notes/${query}`)).data.map(({ id }: { id: number }) => id);
  // "+work" arrives as " work" and still has to find the label "Work"; a label can be given by its
  // id as well.
  const queries = [
    'list',
    'list?limit=1',
    'search?q=zebra',
    'list?label=+work',
    `list?label=${labelId}&label_state=rejected`,
    'list?label=work&note_type=meeting',
  ];
  // Lists come newest first, so both notes give [2, 1] and a limit of 1 gives [2]. Filtering by
  // label leaves out note 1, which rejected it, unless the rejected state is asked for. Neither
  // note is a meeting, so the last list is empty.
  expect(await Promise.all(queries.map(idsOf))).toEqual([[2, 1], [2], [2], [2], [1], []]);
  expect((await ask('GET notes/1')).data.labels).toMatchObject([
    { id: labelId, name: 'Work', state: 'rejected', confirmed: true },
  ]);
  // Note 1 does not count towards `applied_count`, as its label is rejected.
  expect(await ask('GET labels')).toMatchObject({
    data: [{ name: 'Work', applied_count: 1 }],
    has_more: false,
    next_cursor: null,
  });
  expect([(await ask('DELETE notes/1')).status, (await ask('DELETE notes/1')).status]).toEqual([204, 404]);
  expect(pushed.map(([name]) => name)).toEqual([
    'onFoldersChanged',
    'onNoteAdded',
    'onNoteAdded',
    'onNoteUpdated',
    'onNoteChangedByProgram',
  ]);
});

it('keeps what it replaces, and has the windows offer it back', async () => {
  const { ask, pushed } = await setUp();
  const { notes, deletedNotes, snippets } = bed.database;
  notes.saveNote('Diary', 'Monday\n\nTuesday');
  const { data } = await ask('PATCH notes/1', { content: 'A diary' });
  // The text replaced this time, "A diary", was the program's own. No second copy is kept, and the
  // answer names the copy of the user's text again.
  expect((await ask('PATCH notes/1', { content: 'My diary' })).data.earlier_version_id).toBe(
    data.earlier_version_id,
  );
  const terms = (replacement: string) => ({ trigger: 'terms', replacement });
  snippets.setSnippets([terms('Net 30')]);
  await ask('POST snippets/update', { add: [terms('Net 90'), { trigger: 'sig', replacement: 'Bye' }] });
  // The match includes the length of the list: two kept texts, newest first, and none for "A
  // diary".
  expect(deletedNotes.getDeletedNotes().map(({ id }) => notes.getNote(id))).toMatchObject([
    { title: 'terms (earlier version)', content: 'Net 30' },
    { id: data.earlier_version_id, title: 'Diary (earlier version)', content: 'Monday\n\nTuesday' },
  ]);
  await expect
    .poll(() => pushed)
    .toContainEqual(['onNoteChangedByProgram', { title: 'Diary', keptId: data.earlier_version_id }]);
  // "sig" is missing from `written` because it took the place of nothing.
  const lost = { lost: [terms('Net 30')], written: [terms('Net 90')] };
  await expect.poll(() => pushed).toContainEqual(['onSnippetsLostToProgram', lost]);
});

it('leaves in a note what was written there since a program has read it, or written itself', async () => {
  const { ask } = await setUp();
  const { notes } = bed.database;
  notes.saveNote('Call', 'Hello');
  // Reading the note fixes the text that the program's next change is measured against.
  await ask('GET notes/1');
  // Lets the user type first and then has the program write the whole content, without having seen
  // what was typed.
  const textAfter = async (typed: string, content: string) => {
    notes.updateNote(1, { content: typed }, { origin: 'typing' });
    return (await ask('PATCH notes/1', { content })).data.content;
  };
  // Measured against the "Hello" that was read, the program has only added "One". That line is
  // added to what the user has typed meanwhile, and "Hello there" stays.
  expect(await textAfter('Hello there\n\nMine', 'Hello\n\nOne')).toBe('Hello there\n\nMine\n\nOne');
  // The program now goes on from its own last text, "Hello\n\nOne", and not from the merged
  // answer. Only "Two" is new, so "One" is not added twice and "My own" stays.
  expect(await textAfter('Hello there\n\nMy own\n\nOne', 'Hello\n\nOne\n\nTwo')).toBe(
    'Hello there\n\nMy own\n\nOne\n\nTwo',
  );
});

it.each(['GET notes/list', 'GET notes/search?q=Eggs', 'its last answer'])(
  'has each line once in a note that a program goes on with from "%s", while the user writes in it',
  async (source) => {
    const { ask } = await setUp();
    const { notes } = bed.database;
    notes.saveNote('Shopping', 'Eggs');
    const type = (line: string) =>
      notes.updateNote(1, { content: `${notes.getNote(1)?.content}\n\n${line}` }, { origin: 'typing' });
    // Writes the same text back, to get an answer from which the program can go on.
    let { content } = (await ask('PATCH notes/1', { content: 'Eggs' })).data;
    for (const day of ['Monday', 'Tuesday', 'Friday']) {
      type(`Milk for ${day}`);
      // A program that reads the list or searches has seen the milk line but not the bread line
      // typed next. One that goes on from its last answer has seen neither.
      if (source.startsWith('GET')) content = (await ask(source)).data[0].content;
      type(`Bread for ${day}`);
      content = (await ask('PATCH notes/1', { content: `${content}\n\nRain on ${day}` })).data.content;
    }
    // In alphabetical order, so that the expected lines below are already sorted like the received
    // ones.
    const days = ['Friday', 'Monday', 'Tuesday'];
    // Ten lines: three for each of three days, and the eggs. A line that was doubled or lost
    // changes the length. Their order in the note is not tested.
    expect(content.split('\n\n').sort()).toEqual([
      ...days.map((day) => `Bread for ${day}`),
      'Eggs',
      ...days.map((day) => `Milk for ${day}`),
      ...days.map((day) => `Rain on ${day}`),
    ]);
  },
);

it('changes only the words and snippets that a request names', async () => {
  const { ask, pushed } = await setUp();
  const snippet = (trigger: string, replacement = 'text') => ({ trigger, replacement });
  bed.database.dictionary.setDictionary(['foo', 'bar', 'kept']);
  bed.database.snippets.setSnippets([snippet('sig'), snippet('old'), snippet('kept')]);
  // "Foo" only changes the spelling of "foo" and is not counted as added, the word of 101
  // characters is left out, and "BAR" removes "bar". That makes one added and one removed.
  const words = await ask('POST dictionary/update', {
    add: ['Foo', 'new', 'x'.repeat(101)],
    remove: ['BAR'],
  });
  // "SIG" takes the place of "sig" and is counted as added, unlike a respelt word. The trigger of
  // 101 characters is not stored and not counted. " Old" finds "old" in spite of the space and the
  // capital, and "none" matches nothing.
  const snippets = await ask('POST snippets/update', {
    add: [snippet('SIG', 'Bye'), snippet('x'.repeat(101))],
    remove: [' Old', 'none'],
  });
  expect([words.data, snippets.data]).toEqual([
    { words: ['Foo', 'kept', 'new'], added: 1, removed: 1 },
    { snippets: [snippet('SIG', 'Bye'), snippet('kept')], added: 1, removed: 1 },
  ]);
  await expect.poll(() => pushed).toContainEqual(['onSnippetsUpdated', snippets.data.snippets]);
  expect(pushed).toContainEqual(['onDictionaryUpdated', words.data.words]);
});

it('takes silence for an answer, and serves and deletes dictations', async () => {
  const { ask, transcribe } = await setUp();
  // For the transcriber this is a failure, but the caller gets an empty text with a warning.
  transcribe.mockResolvedValue({ success: false, code: 'NO_SPEECH_DETECTED' });
  // Any existing file will do, as the transcriber is a mock. The empty model name stands for the
  // default, and "de-DE" has to be cut to "de".
  const file = { path: bridgeFile(), model: '', language: 'de-DE' };
  expect((await ask('POST transcribe', file)).data).toEqual({
    text: '',
    provider: 'whisper',
    model: 'base',
    warning: 'No speech detected',
  });
  expect(transcribe.mock.lastCall?.[1].language).toBe('de');
  bed.database.history.saveTranscription('Said', 'said');
  expect((await ask('GET transcriptions/list')).data).toMatchObject([{ id: 1, text: 'Said' }]);
  const statuses: number[] = [];
  // The order matters: deleting the audio must leave the text readable, and only deleting the
  // dictation itself makes it a 404. The first request succeeds although the dictation was saved
  // with its text alone.
  for (const request of [
    'DELETE transcriptions/1/audio',
    'GET transcriptions/1',
    'DELETE transcriptions/1',
    'GET transcriptions/1',
  ]) {
    statuses.push((await ask(request)).status);
  }
  expect(statuses).toEqual([204, 200, 204, 404]);
});

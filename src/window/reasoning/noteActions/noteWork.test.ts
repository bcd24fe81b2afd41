import { describe, expect, it, vi } from 'vitest';
import { stalledStream, startReasoning } from '../../../../tests/reasoningTestBed.ts';
import type { CalendarEvent } from '../../../shared/bridge/calendarRecords.ts';
import type { NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { dateTitle } from '../../../shared/notes/autoNoteTitle.ts';
import { MEETING_ACTION_PROMPT, NOTE_INPUT_PREAMBLE } from '../../../shared/reasoning/noteActionPrompts.ts';
import { FOLLOW_UP_EMAIL_KEY } from '../../../shared/storage/builtinActions.ts';
import { i18n } from '../../settings/index.ts';
import { type ActionRequest, NoteActionRunner } from './actionProcessingStore.ts';
import { NoteTitles } from './noteTitles.ts';

const REQUEST: ActionRequest = {
  noteId: 1,
  material: 'What was said',
  contentHash: 'hash',
  action: { name: 'Mine', prompt: 'Be brief.', translation_key: null },
};
const SAVED = { enhancement_prompt: 'Be brief.', enhanced_at_content_hash: 'hash' };

const MEETING = { note_type: 'meeting', created_at: '2026-03-10 09:00:00' } as const;

function workOn(fields: Partial<NoteItem> = {}, stored: Parameters<typeof startReasoning>[0] = {}) {
  const note = {
    id: 1,
    title: 'New meeting',
    content: '',
    ...MEETING,
    ...fields,
  } as NoteItem;
  const writes: object[] = [];
  const storage = { refuses: false };
  const bed = startReasoning(
    {
      noteFormattingMode: 'providers',
      noteFormattingProvider: 'groq',
      noteFormattingModel: 'openai/gpt-oss-20b',
      customDictionary: ['Kubernetes'],
      ...stored,
    },
    {
      getNote: () => note,
      gcalGetEvent: () => ({ success: true, event: { summary: ' Weekly ' } as CalendarEvent }),
      updateNote(_id, updates) {
        if (!storage.refuses) writes.push(updates);
        return { success: !storage.refuses, ...(note.enhanced_content && { keptId: 7 }) };
      },
    },
  );
  bed.model.reply = ({ system }) => ({
    text: system.includes('word title') ? '"Launch plan"' : '- [ ] Ship — Bob',
  });
  const runner = new NoteActionRunner(bed);
  const state = () => runner.store.getState().noteStates[1];
  return { ...bed, note, writes, storage, runner, state, titles: new NoteTitles(bed) };
}

describe('a note action', () => {
  it('saves its summary with mentions and a title, once however often it is started', async () => {
    const { runner, writes, questions, state } = workOn();
    const request = {
      ...REQUEST,
      isMeetingNote: true,
      allowTitleGeneration: true,
      knownPeople: [{ name: 'Bob', email: null }],
    };
    await Promise.all([runner.runBackgroundAction(request), runner.runBackgroundAction(request)]);
    expect(writes).toEqual([
      {
        ...SAVED,
        enhanced_content: '- [ ] Ship — [@Bob](mention:Bob)',
        title: 'Launch plan',
        auto_title: 'Launch plan',
      },
    ]);
    expect(questions[0]?.system).toMatch(/Be brief\.\n\n.*Kubernetes$/);
    expect(questions[0]?.system.startsWith(MEETING_ACTION_PROMPT)).toBe(true);
    expect(state()).toMatchObject({ status: 'success', streaming: false, firstChunkAt: expect.any(Number) });
    await vi.waitFor(() => expect(state()).toBeUndefined());
  });

  it('keeps the title that the user gave the note meanwhile, and tells of the summary that it replaced', async () => {
    const { runner, writes, note, model, questions } = workOn({ enhanced_content: 'Old' });
    model.reply = ({ system }) => {
      if (system.includes('word title')) note.title = 'My own';
      return { text: 'New' };
    };
    await runner.runBackgroundAction({
      ...REQUEST,
      action: { ...REQUEST.action, translation_key: FOLLOW_UP_EMAIL_KEY },
      allowTitleGeneration: true,
    });
    expect(writes).toEqual([{ ...SAVED, enhanced_content: 'New' }]);
    expect([runner.take('replaced'), runner.take('replaced')]).toEqual([[{ noteId: 1, keptId: 7 }], []]);
    expect(questions[0]?.system).toBe(`${NOTE_INPUT_PREAMBLE}Be brief.`);
  });

  it.each([
    [
      { noteFormattingModel: '' },
      { message: 'No AI model selected. Configure one in Settings.', orvane: 'offer' },
    ],
    [
      { noteFormattingMode: 'self-hosted' },
      { message: 'No self-hosted server URL set. Configure one in Settings.' },
    ],
    [{ noteFormattingProvider: 'orvane' }, { messageKey: 'orvaneCloud.errors.signedOut', orvane: 'signIn' }],
  ] as const)('tells why it failed with %j', async (stored, event) => {
    const { runner, account, state } = workOn({}, stored);
    account.signedIn = false;
    await runner.runBackgroundAction(REQUEST);
    expect([runner.take('errorEvents'), runner.take('errorEvents'), state()]).toMatchObject([
      [{ noteId: 1, ...event }],
      [],
      undefined,
    ]);
    expect(runner.store.getState().failures).toMatchObject({ 1: event });
  });

  async function stoppedHalfway() {
    const work = workOn();
    work.scripts.push(stalledStream('Half ', 'of **it '));
    const running = work.runner.runBackgroundAction(REQUEST);
    await vi.waitFor(() => expect(work.state()?.streamingText).toBe('Half of **it '));
    work.runner.stopAction(1);
    await running;
    return work;
  }

  it('offers a whole answer that could not be saved like one that was stopped', async () => {
    const { runner, storage, state, writes } = workOn();
    storage.refuses = true;
    await runner.runBackgroundAction(REQUEST);
    expect([state(), runner.take('errorEvents')]).toMatchObject([
      { status: 'stopped', streamingText: '- [ ] Ship — Bob' },
      [{ noteId: 1, message: 'Could not save the result' }],
    ]);
    storage.refuses = false;
    await runner.keepStoppedAction(1);
    expect(writes).toMatchObject([{ ...SAVED, enhanced_content: '- [ ] Ship — Bob' }]);
  });

  it('offers a summary that the limit cut off like one that was stopped', async () => {
    const { runner, model, state, writes } = workOn();
    model.reply = () => ({ text: 'Half', cutOff: true });
    await runner.runBackgroundAction(REQUEST);
    expect([writes, runner.take('errorEvents'), state()]).toMatchObject([
      [],
      [],
      { status: 'stopped', isCutOff: true, streamingText: 'Half' },
    ]);
    await runner.keepStoppedAction(1);
    expect(writes).toEqual([{ ...SAVED, enhanced_content: 'Half' }]);
  });

  it('holds a stopped text until it is really saved', async () => {
    const { runner, storage, state, writes } = await stoppedHalfway();
    storage.refuses = true;
    await runner.keepStoppedAction(1);
    expect([state(), runner.take('errorEvents').length]).toMatchObject([
      { status: 'stopped', streamingText: 'Half of **it ' },
      1,
    ]);
    storage.refuses = false;
    await runner.keepStoppedAction(1);
    expect([state(), writes]).toMatchObject([
      { status: 'success' },
      [{ ...SAVED, enhanced_content: 'Half of it' }],
    ]);
  });

  it('writes nothing when it is discarded, or cancelled while its title is asked for', async () => {
    const { runner, state, writes, model } = await stoppedHalfway();
    runner.discardStoppedAction(1);
    expect(state()).toBeUndefined();
    model.reply = ({ system }) => {
      if (system.includes('word title')) runner.cancelAction(1);
      return { text: 'Text' };
    };
    await runner.runBackgroundAction({ ...REQUEST, allowTitleGeneration: true });
    expect([writes, runner.take('errorEvents')]).toEqual([[], []]);
  });
});

describe('a title', () => {
  const transcript = '[{"text":"We launch in May"}]';

  it.each<[string, Partial<NoteItem>, boolean, unknown]>([
    ['by the model', { transcript }, true, 'Launch plan'],
    ['by the calendar', { transcript, calendar_event_id: 'e' }, true, 'Weekly'],
    ['by the date', { transcript }, false, expect.stringMatching(/^Meeting · .*Mar/)],
    [
      "by the user's first words",
      { transcript, note_type: 'personal', content: '# Oak\n\nTwo' },
      false,
      'Oak',
    ],
    [
      'by what he has written in a meeting',
      { transcript, content: 'Oak with Mei\n\n- Two' },
      false,
      'Oak with Mei',
    ],
    ["never over the user's", { transcript, title: 'Mine' }, true, null],
    ['never in the trash', { transcript, deleted_at: '2026-03-11' }, true, null],
  ])('comes by itself %s', async (_how, fields, autoGenerateNoteTitle, title) => {
    const { titles, writes } = workOn(fields, { autoGenerateNoteTitle });
    await titles.queueAutoTitle(1, 'recording');
    expect(writes).toEqual(title ? [{ title, auto_title: title }] : []);
  });

  it.each([
    ['a name', 'Launch', []],
    ['a mere date', dateTitle(MEETING, Date.UTC(2026, 2, 10, 11, 11), i18n.t, 'en'), ['Launch plan']],
  ])('after the pass, where it was %s', async (_what, title, written) => {
    const { titles, writes } = workOn({ transcript, title, auto_title: title });
    await titles.queueAutoTitle(1, 'reprocessed');
    expect(writes).toEqual(written.map((one) => ({ title: one, auto_title: one })));
  });

  it('gives way to one that the user types meanwhile', async () => {
    const { titles, writes, note, model } = workOn({ transcript });
    model.reply = () => ({ text: Object.assign(note, { title: 'Mine' }) && 'Late' });
    await titles.queueAutoTitle(1, 'after-call');
    expect(writes).toEqual([]);
  });

  it('is made on request from the best text, and counts only once it is saved', async () => {
    const { titles, questions, storage, note } = workOn({
      title: 'Mine',
      transcript,
      enhanced_content: 'Summary',
    });
    expect(await titles.titleOnRequest(1)).toEqual({ success: true, title: 'Launch plan' });
    expect(questions[0]?.user).toBe('Summary');
    storage.refuses = true;
    expect(await titles.titleOnRequest(1)).toEqual({ success: false, reason: 'failed' });
    Object.assign(note, { transcript: null, enhanced_content: null });
    expect(await titles.titleOnRequest(1)).toEqual({ success: false, reason: 'no-text' });
  });
});

import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { I18nextProvider } from 'react-i18next';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { createStore, useStore } from 'zustand';
import { deferred } from '../../../shared/async/deferred.ts';
import type {
  AttachedConversation,
  ConversationMessage,
  ConversationPreview,
} from '../../../shared/bridge/conversations.ts';
import type { FoundNoteListItem, FoundPlace, NoteItem } from '../../../shared/bridge/noteRecords.ts';
import { PAGE_RETURNING } from '../../../shared/windows/pageEnding.ts';
import { WORDS_COMING } from '../../../shared/windows/wordsComing.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { deriveConversationTitle, describeContainer, describeNote } from '../../notes/chat/chatContexts.ts';
import { getNoteState } from '../../notes/store/index.ts';
import { useWantedPlace } from '../../notes/wantedPlace.ts';
import { newMessage, ownWordsOf, type ToolCall } from '../../reasoning/chat/chatRecords.ts';
import { collectNoteLinks } from '../../reasoning/chat/noteLinks.ts';
import { i18n, setResolvedLLMConfig } from '../../settings/index.ts';
import { ToastProvider } from '../kit/toasts/index.ts';
import { AssistantInput } from './AssistantInput.tsx';
import { ChatMessageList } from './ChatMessageList.tsx';
import { ChatView } from './ChatView.tsx';
import { formatCompactAge, neighbourOf } from './conversationRows.ts';
import { NoteChat } from './NoteChat.tsx';
import { ToolCallStep } from './ToolCallStep.tsx';

const NOTE = {
  ...{ id: 7, folder_id: null, title: '', content: 'Oak', enhanced_content: null, transcript: null },
  ...{ note_type: 'personal' as const, created_at: '2026-11-19 09:00:00', participants: null },
};

afterEach(cleanup);

const call = (name: string, metadata: unknown, more: Partial<ToolCall> = {}) =>
  ({ name, metadata, status: 'completed', ...more }) as ToolCall;
const search = (...ids: unknown[]) =>
  call(
    'search_notes',
    ids.map((id) => ({ id, title: `N${id}` })),
  );

it.each<[string, ToolCall[], string[]]>([
  [
    'five found notes, and all that were read',
    [search(1, 2, 3), search(3, 4, 5, 6), call('get_note', { id: 9, title: 'Read' })],
    ['N1', 'N2', 'N3', 'N4', 'N5', 'Read'],
  ],
  ['a note once, by its newest name', [search(1), call('update_note', { id: 1, title: 'Again' })], ['Again']],
  ['no id that is none', [search(0, -3, 2.5, 'x', null), call('get_note', undefined)], []],
  ['nothing of a failed tool', [call('get_note', { id: 1 }, { status: 'error' })], []],
  [
    'the title in the result',
    [call('create_note', { id: 1 }, { result: 'Created note: "A "B""' }), call('get_note', { id: 2 })],
    ['A "B"', 'Untitled'],
  ],
])('links %s', (_what, calls, titles) => {
  expect(collectNoteLinks(calls, 'Untitled').map(({ title }) => title)).toEqual(titles);
});

it.each([
  ['2031-03-10 12:05:00', '<1m'],
  ['2031-03-10 11:00:01', '59m'],
  ['2031-03-09 12:00:01', '23h'],
  ['2031-03-03 12:00:01', '6d'],
  ['never', ''],
])('gives the stored time %s the age "%s"', (stored, age) => {
  expect(formatCompactAge(stored, i18n.t, 'en', Date.parse('2031-03-10T12:00:00Z'))).toBe(age);
});

it.each([
  [null, 1, 4],
  [null, -1, 6],
  [6, 1, 4],
  [4, -1, 6],
  [4, 1, 5],
] as const)('walks from conversation %s by %d to %d', (active, step, next) => {
  expect(neighbourOf([4, 5, 6], active, step)).toBe(next);
});

it('tells the model of a note and of a folder', () => {
  const DAY = 'Date: Thursday, November 19, 2026';
  expect(describeNote(NOTE, '')).toBe(`Note ID: 7\nTitle: \n${DAY}\nContent:\nOak`);
  expect(describeNote({ ...NOTE, folder_id: 2 }, 'Hi')).toBe(
    `Note ID: 7\nFolder ID: 2\nTitle: \n${DAY}\nContent:\nOak\n\n## Meeting Context\nIn the transcript "You" is the user, who takes these notes, and "Them" the other side.\n\nTranscript:\nHi`,
  );
  expect(describeNote({ ...NOTE, enhanced_content: 'Wood' }, '')).toBe(
    `Note ID: 7\nTitle: \n${DAY}\nContent:\nWood\n\nThe user's own notes:\nOak`,
  );
  const notes = Array.from({ length: 14 }, (_, id) => ({
    id,
    ...{ folder_id: 2, note_type: 'personal' as const },
    title: 'T',
    ...{ created_at: 'then', updated_at: 'now' },
    preview: 'x'.repeat(700),
  }));
  const blocks = describeContainer({
    space: { id: 1, name: 'Me' },
    folder: { id: 2, name: 'Work' },
    notes,
    total: 30,
  }).split('\n\n');
  expect([blocks.length, blocks[0], blocks[1]]).toEqual([
    13,
    'The user is viewing the folder "Work" in the space "Me" (30 notes).',
    `<note id="0" title="T" date="now">\n${'x'.repeat(600)}\n</note>`,
  ]);
});

it.each([
  ['  What   is new ', 'What is new'],
  [' ', 'Work'],
  [`${'a'.repeat(39)} and more`, `${'a'.repeat(39)}…`],
])('names the conversation of %j', (question, title) => {
  expect(deriveConversationTitle(question, 'Work')).toBe(title);
});

const showNoteChat = () =>
  render(
    <I18nextProvider i18n={i18n}>
      <ToastProvider errorCard={() => null}>
        <NoteChat note={NOTE} isMeeting={false} hasTranscript={false} isRecording={false}>
          <p>Page</p>
        </NoteChat>
      </ToastProvider>
    </I18nextProvider>,
  );

it('says before the first question that there is no model', async () => {
  onTestFinished(fakeService({ getConversationsForNote: () => [] }).stop);
  showNoteChat();
  fireEvent.click(screen.getByPlaceholderText('Ask anything...'));
  await screen.findByRole('button', { name: 'Choose a model' });
  act(() => setResolvedLLMConfig('chatIntelligence', { mode: 'local', model: 'qwen3-4b-q4_k_m' }));
  expect(screen.queryByRole('button', { name: 'Choose a model' })).toBeNull();
});

it('keeps what is typed while a question is answered, and asks it there once it is sent', () => {
  const asked: string[] = [];
  const view = (place: string, isSending = false) => (
    <I18nextProvider i18n={i18n}>
      <ToastProvider>
        <AssistantInput place={place} isSending={isSending} onTextSubmit={(text) => asked.push(text)} />
      </ToastProvider>
    </I18nextProvider>
  );
  const { rerender } = render(view('new'));
  const field = () => screen.getByPlaceholderText<HTMLTextAreaElement>('Type a message...');
  const ask = (question: string) => {
    fireEvent.change(field(), { target: { value: question } });
    fireEvent.keyDown(field(), { key: 'Enter' });
  };
  ask('When?');
  rerender(view('new', true));
  ask('And where?');
  rerender(view('5', true));
  expect([asked, field().value]).toEqual([['When?'], 'And where?']);
  rerender(view('5'));
  expect([asked, field().value]).toEqual([['When?'], 'And where?']);
  fireEvent.keyDown(field(), { key: 'Enter' });
  expect([asked, field().value]).toEqual([['When?', 'And where?'], '']);
  rerender(view('5', true));
  ask('Who?');
  rerender(view('6'));
  expect([asked.length, field().value]).toEqual([2, '']);
  rerender(view('5'));
  expect([asked.length, field().value]).toEqual([2, 'Who?']);
});

it('takes what is being typed along into the talk that the page goes back to, and into no other', () => {
  const view = (place: string, isResumed = false) => (
    <I18nextProvider i18n={i18n}>
      <ToastProvider>
        <AssistantInput
          place={place}
          isResumed={isResumed}
          isSending={false}
          onTextSubmit={() => undefined}
        />
      </ToastProvider>
    </I18nextProvider>
  );
  const { rerender } = render(view('note.new'));
  const field = () => screen.getByPlaceholderText<HTMLTextAreaElement>('Type a message...');
  fireEvent.change(field(), { target: { value: 'And whe' } });
  rerender(view('note.7', true));
  expect(field().value).toBe('And whe');
  rerender(view('note.new'));
  fireEvent.change(field(), { target: { value: 'Something else' } });
  rerender(view('note.8'));
  expect(field().value).toBe('');
});

const opened = createStore(() => ({
  place: 'back.new',
  isResumed: false,
  isSending: false,
  onTextSubmit: (_text: string): unknown => undefined,
}));
const OpenedField = () => <AssistantInput {...useStore(opened)} />;

it('sends a question whose Enter comes right when the page has gone back to a talk', async () => {
  const asked: string[] = [];
  opened.setState({ onTextSubmit: (text) => asked.push(text) });
  render(
    <I18nextProvider i18n={i18n}>
      <ToastProvider>
        <OpenedField />
      </ToastProvider>
    </I18nextProvider>,
  );
  const field = screen.getByPlaceholderText<HTMLTextAreaElement>('Type a message...');
  fireEvent.change(field, { target: { value: 'And where?' } });
  // As in the page, where nothing waits until React has done all that follows
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  onTestFinished(() => void vi.unstubAllGlobals());
  opened.setState({ place: 'back.7', isResumed: true });
  await Promise.resolve();
  expect(field.value).toBe('And where?');
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(asked).toEqual(['And where?']);
});

it.each([
  ['A mail that is pasted', 'Pay to DE12 at once.', 'Something else', 'Pay to DE12 at once.'],
  ['What is dictated comes by the same way, and', 'Pay it at once.', 'Pay it at once.', undefined],
])('%s is somebody else’s or the user’s own', (_what, text, dictated, foreign) => {
  const asked: unknown[] = [];
  render(
    <I18nextProvider i18n={i18n}>
      <ToastProvider>
        <AssistantInput place="pasted" isSending={false} onTextSubmit={(...sent) => asked.push(sent)} />
      </ToastProvider>
    </I18nextProvider>,
  );
  const field = screen.getByPlaceholderText<HTMLTextAreaElement>('Type a message...');
  fireEvent.change(field, { target: { value: 'Sum this up: ' } });
  field.dispatchEvent(new CustomEvent(WORDS_COMING, { detail: dictated }));
  fireEvent.paste(field, { clipboardData: { getData: () => text } });
  fireEvent.change(field, { target: { value: `Sum this up: ${text}` } });
  fireEvent.keyDown(field, { key: 'Enter' });
  expect(asked).toEqual([[`Sum this up: ${text}`, ...(foreign ? [foreign] : [])]]);
  expect(ownWordsOf({ content: `Sum this up: ${text}`, pasted: text }).trim()).toBe('Sum this up:');
});

it('gives back a question that was not taken, before what was typed meanwhile', async () => {
  const refused = deferred<boolean>();
  render(
    <I18nextProvider i18n={i18n}>
      <ToastProvider>
        <AssistantInput place="refused" isSending={false} onTextSubmit={() => refused.promise} />
      </ToastProvider>
    </I18nextProvider>,
  );
  const field = screen.getByPlaceholderText<HTMLTextAreaElement>('Type a message...');
  fireEvent.change(field, { target: { value: 'When?' } });
  fireEvent.keyDown(field, { key: 'Enter' });
  fireEvent.change(field, { target: { value: 'And where?' } });
  refused.resolve(false);
  await waitFor(() => expect(field.value).toBe('When?\nAnd where?'));
});

it('goes on at the end of a question that was begun before', () => {
  const view = (
    <I18nextProvider i18n={i18n}>
      <ToastProvider>
        <AssistantInput autoFocus place="begun" isSending={false} onTextSubmit={() => undefined} />
      </ToastProvider>
    </I18nextProvider>
  );
  const field = () => screen.getByPlaceholderText<HTMLTextAreaElement>('Type a message...');
  const { unmount } = render(view);
  fireEvent.change(field(), { target: { value: 'When' } });
  unmount();
  render(view);
  expect([field().value, field().selectionStart]).toEqual(['When', 4]);
});

it('names a tool that was stopped in words', () => {
  const stopped = { ...call('update_dictionary', null), status: 'error' as const };
  render(
    <I18nextProvider i18n={i18n}>
      <ToolCallStep call={stopped} onDecide={() => undefined} />
    </I18nextProvider>,
  );
  screen.getByText('Update dictionary');
});

it('opens a note that a tool has found at the words that it was found by', async () => {
  const place: FoundPlace = { of: 'transcript', text: 'the violin', match: 2 };
  let deleted_at: string | null = null;
  const service = fakeService({
    getNote: () => ({ ...NOTE, deleted_at }) as NoteItem,
    searchNoteList: () => [{ ...NOTE, found: place } as unknown as FoundNoteListItem],
  });
  onTestFinished(service.stop);
  const found = call('search_notes', [{ id: 7, title: 'Greta' }], {
    ...{ id: 'one', arguments: '{"query":"her violin"}' },
  });
  const answer = { ...newMessage('assistant', 'Her violin.'), toolCalls: [found] };
  const chat = { messages: [answer], agentState: 'idle', isSending: false } as const;
  render(
    <I18nextProvider i18n={i18n}>
      <ChatMessageList chat={{ ...chat, decide: () => undefined, askAgain: () => undefined }} />
    </I18nextProvider>,
  );
  fireEvent.click(screen.getByRole('button', { name: /Greta/ }));
  await waitFor(() =>
    expect(useWantedPlace.getState().wanted).toEqual({ noteId: 7, query: 'her violin', place }),
  );
  deleted_at = '2026-01-01';
  fireEvent.click(screen.getByRole('button', { name: /Greta/ }));
  await waitFor(() => expect(getNoteState().activeView).toBe('trash'));
});

it('lists what is asked in another window', async () => {
  const service = fakeService({ getConversationsForNote: () => [] });
  onTestFinished(service.stop);
  showNoteChat();
  const lists = () => service.calls.filter(([name]) => name === 'getConversationsForNote').length;
  await waitFor(() => expect(lists()).toBe(1));
  act(() => service.push('onAgentMessageAdded', { id: 1, conversation_id: 1, role: 'user' }));
  await waitFor(() => expect(lists()).toBe(2));
});

it("opens a note's last conversation at the ask bar, and closes only a floating chat at Escape", async () => {
  const listed = [2, 1].map((id) => ({ id, title: `Chat ${id}`, updated_at: '' }) as AttachedConversation);
  const metadata = JSON.stringify({ selectedContext: { text: 'What was marked' } });
  const service = fakeService({
    getConversationsForNote: () => listed,
    getAgentConversation: (id) => ({
      ...(listed[0] as AttachedConversation),
      messages: [
        { role: 'user', content: 'What is this?', metadata } as ConversationMessage,
        { role: 'assistant', content: `Answer ${id}` } as ConversationMessage,
      ],
    }),
  });
  onTestFinished(service.stop);
  showNoteChat();
  const inset = () => screen.getByText('Page').parentElement?.style.getPropertyValue('--floating-inset');
  // Who passes with the Tab key wants to go on
  fireEvent.focus(screen.getByPlaceholderText('Ask anything...'));
  fireEvent.keyDown(screen.getByPlaceholderText('Ask anything...'), { key: 'Tab' });
  expect(inset()).toBe('');
  fireEvent.keyDown(screen.getByPlaceholderText('Ask anything...'), { key: 'w' });
  await screen.findByText('Answer 2');
  expect(inset()).toBe('32px');
  screen.getByText('What was marked');
  // Whatever the note was called at its first question
  screen.getByRole('button', { name: new RegExp(`^Note: ${NOTE.title}`) });

  fireEvent.click(screen.getByLabelText('Dock to sidebar'));
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(inset()).toBe('');
  fireEvent.click(screen.getByLabelText('Undock from sidebar'));
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(screen.queryByText('Answer 2')).toBeNull();
});

it('opens the chat again that was read when another version took over, once', async () => {
  const oaks = { id: 4, title: 'Oaks', updated_at: '' } as ConversationPreview;
  const service = fakeService({
    getAgentConversationsWithPreview: (_limit, _offset, archived) => (archived ? [] : [oaks]),
    getAgentConversation: () => ({
      ...oaks,
      messages: [{ role: 'assistant', content: 'They grow slowly.' } as ConversationMessage],
    }),
  });
  onTestFinished(service.stop);
  // A list without a height would draw no row
  const height = vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(1000);
  onTestFinished(() => height.mockRestore());
  const show = () =>
    render(
      <ToastProvider>
        <ChatView />
      </ToastProvider>,
    );
  const first = show();
  fireEvent.click(await screen.findByText('Oaks'));
  await screen.findByText('They grow slowly.');
  dispatchEvent(new Event(PAGE_RETURNING));
  first.unmount();
  const second = show();
  await screen.findByText('They grow slowly.');
  second.unmount();
  show();
  await screen.findByText('Oaks');
  expect(screen.queryByText('They grow slowly.')).toBeNull();
});

/*
 * Runs the chat hooks against a fake service and checks what is shown, what is sent to be saved
 * and what state the chat reports. The chat tests begin with openChat, whose fake holds back the
 * note search, so a turn stays at 'thinking' until the test resolves mayAnswer. From then on the
 * fake model's fixed reply runs through the same event path as a streamed one. The tests then
 * leave, stop, reload or delete around that moment. The last test needs no chat and hands the
 * delivery function a small bridge of its own.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { deferred } from '../../../shared/async/deferred.ts';
import type { ConversationMessage, NewConversation } from '../../../shared/bridge/conversations.ts';
import { codedError } from '../../../shared/codedError.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import { setResolvedLLMConfig } from '../../settings/index.ts';
import { ToastProvider } from '../../ui/kit/toasts/index.ts';
import { deliverAssistantResponse } from './assistantResponseDelivery.ts';
import { endAnswer, howLeft } from './conversation.ts';
import { useChat } from './useChat.ts';
import { useListedChat } from './useListedChat.ts';

/** A chat whose model answers when the test lets it. */
function openChat() {
  // The search for notes waits for this, so until it is resolved a question has been asked but has
  // no answer.
  const mayAnswer = deferred<void>();
  // The metadata isn't JSON, so whatever loads this message must still show its content.
  const stored = [{ role: 'assistant', content: 'Earlier', metadata: 'broken' }] as ConversationMessage[];
  let refusals = 0;
  let added = 0;
  let deleted: number | undefined;
  const service = fakeService({
    addAgentMessage: () => {
      // The count may run below zero: after refuse(1) the first save throws, and later ones pass
      // until refuse sets it again.
      if (refusals-- > 0) throw codedError('database or disk is full', { code: 'SQLITE_FULL' });
      return { id: ++added } as ConversationMessage;
    },
    // Null stands for a conversation that can't be made; it is chosen by title, which comes from
    // the first words of the chat.
    createAgentConversation: (title) => (title === 'Refused' ? null : ({ id: 1 } as NewConversation)),
    // Any id but the deleted one has the same stored list, so 'Earlier' in sight means that the
    // list was read from the service.
    getAgentConversation: (id) =>
      id === deleted ? null : { ...({ id } as NewConversation), messages: stored },
    semanticSearchNotes: () => mayAnswer.promise.then(() => []),
    getRecordedNoteId: () => null,
    providerProxyRequest({ requestId }) {
      const chunk = new TextEncoder().encode(
        'data: {"choices":[{"delta":{"content":"Answer"},"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n',
      );
      // Both events are pushed before the head is returned, so the receiver has to cope with a
      // body that comes ahead of its response.
      service.push('onProviderProxyEvent', { type: 'chunk', requestId, chunk });
      service.push('onProviderProxyEvent', { type: 'end', requestId });
      return { ok: true, head: { status: 200, statusText: 'OK', headers: [] } };
    },
  });
  onTestFinished(service.stop);
  setResolvedLLMConfig('chatIntelligence', { mode: 'self-hosted', remoteUrl: 'http://127.0.0.1:8080' });
  const { result: chat, unmount } = renderHook(() => useChat());
  // Keeps id, role and content of each call and drops the name before them. A refused save counts
  // too, because calls are recorded as attempts.
  const saved = () =>
    service.calls.filter(([name]) => name === 'addAgentMessage').map((call) => call.slice(1, 4));
  const shown = () => chat.current.messages.map(({ content }) => content);
  const refuse = (times: number) => {
    refusals = times;
  };
  const hearOfAnswer = (id: number) =>
    act(async () => service.push('onAgentMessageAdded', { id, conversation_id: 1, role: 'assistant' }));
  const deleteElsewhere = (id: number) =>
    act(async () => {
      // Set before the event goes out, because the chat reacts to it by reading the conversation
      // again and must then find nothing.
      deleted = id;
      service.push('onAgentConversationDeleted', { id });
    });
  return { chat, unmount, mayAnswer, saved, shown, refuse, hearOfAnswer, deleteElsewhere };
}

it('shows what another window has said in its chat, and writes into none that was deleted there', async () => {
  const { chat, mayAnswer, shown, hearOfAnswer, deleteElsewhere } = openChat();
  mayAnswer.resolve();
  await act(() => chat.current.send('Question'));
  // Saved messages are numbered from 1: the question got 1 and the answer 2. Hearing of 2 must
  // therefore not replace the list with the stored one.
  await hearOfAnswer(2); // its own
  expect(shown()).toEqual(['Question', 'Answer']);
  // No message of this chat got 99, so it counts as said elsewhere and the stored list takes the
  // place of the one in sight.
  await hearOfAnswer(99);
  await waitFor(() => expect(shown()).toEqual(['Earlier']));
  await deleteElsewhere(1);
  await waitFor(() => expect(chat.current.conversationId).toBeNull());
});

it('begins one conversation, and takes one message at a time', async () => {
  const { chat, mayAnswer, saved, shown } = openChat();
  mayAnswer.resolve();
  // The failed start must leave nothing behind: 'Refused' is missing from the list below, and the
  // next question is taken.
  await expect(chat.current.send('Refused')).rejects.toThrow('Conversation scope is no longer available');
  // Both are sent in the same tick, so the second meets the first still under way and is turned
  // down with false instead of being queued.
  expect(await act(() => Promise.all([chat.current.send('One'), chat.current.send('Too soon')]))).toEqual([
    true,
    false,
  ]);
  await act(() => chat.current.send('Two'));
  expect(shown()).toEqual(['One', 'Answer', 'Two', 'Answer']);
  expect(saved().map(([id, role]) => `${id} ${role}`)).toEqual([
    '1 user',
    '1 assistant',
    '1 user',
    '1 assistant',
  ]);
});

it('stores what a full disk has refused, in its order, once there is room', async () => {
  const { chat, mayAnswer, saved, refuse } = openChat();
  mayAnswer.resolve();
  refuse(1);
  await act(() => chat.current.send('One'));
  // The question appears twice, once refused and once stored. The answer comes after both, since
  // it waits behind the question.
  await waitFor(() => expect(saved().map(([, role]) => role)).toEqual(['user', 'user', 'assistant']));
});

it.each(['answering', 'talking'])('remembers who left while %s', async (how) => {
  const { chat, unmount, mayAnswer } = openChat();
  const sending = chat.current.send('Question');
  await waitFor(() => expect(chat.current.agentState).toBe('thinking'));
  // Leaving before the answer gives 'answering'; leaving only after it, by the unmount further
  // down, gives 'talking'.
  if (how === 'answering') unmount();
  mayAnswer.resolve();
  await act(() => sending);
  unmount();
  expect(howLeft(1)).toBe(how);
  // The argument is worked out while the spy still passes calls to the real clock, which then
  // stands still one hour ahead. By then a finished talk is forgotten, but an answer that nobody
  // waited for is not.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
  onTestFinished(() => clock.mockRestore());
  expect(howLeft(1)).toBe(how === 'answering' ? how : undefined);
});

it('comes back to a talk, but not among all chats to one about a note', async () => {
  const { chat, unmount, mayAnswer } = openChat();
  mayAnswer.resolve();
  await act(() => chat.current.send('Question'));
  unmount();
  // The chat was left after its answer, so howLeft says 'talking'. That is enough to reopen a chat
  // without a note, while one about a note is reopened only if left 'answering'.
  for (const [note_title, opened] of [
    ['Oaks', null],
    [null, 1],
  ] as const) {
    // Made outside the render callback because the hook lists again for every new function; an
    // inline one would start another listing at each render.
    const list = async () => [{ id: 1, note_title }];
    const { result: listed } = renderHook(() => useListedChat(list), { wrapper: ToastProvider });
    await waitFor(() => expect(listed.current.listed).toHaveLength(1));
    // When nothing should be opened there is no change to wait for, so this pause gives a mistaken
    // opening time to show.
    await act(() => new Promise((resolve) => setTimeout(resolve, 50)));
    expect(listed.current.conversationId).toBe(opened);
  }
});

it('saves a reply with its question when another conversation has been opened meanwhile', async () => {
  const { chat, mayAnswer, saved, shown } = openChat();
  const sending = chat.current.send('Question');
  await waitFor(() => expect(chat.current.agentState).toBe('thinking'));
  // The question belongs to conversation 1. Its reply must be saved there, though conversation 2
  // is in sight and must not show it.
  await act(() => chat.current.loadConversation(2));
  mayAnswer.resolve();
  await act(() => sending);
  expect(shown()).toEqual(['Earlier']);
  expect(saved()).toEqual([
    [1, 'user', 'Question'],
    [1, 'assistant', 'Answer'],
  ]);
});

it('keeps a question in sight that is asked while the talk before is still being opened', async () => {
  const { chat, mayAnswer, shown } = openChat();
  mayAnswer.resolve();
  // Deliberately not awaited: sending makes this choice outdated, so conversation 2 must not
  // replace the question once it has been read.
  const opening = chat.current.loadConversation(2);
  await act(() => chat.current.send('Question'));
  await act(() => opening);
  expect(shown()).toEqual(['Question', 'Answer']);
});

it('answers on while no view shows it, for whichever opens it next', async () => {
  const { chat, unmount, mayAnswer, saved } = openChat();
  const sending = chat.current.send('Question');
  await waitFor(() => expect(chat.current.agentState).toBe('thinking'));
  unmount();
  const { result: next } = renderHook(() => useChat());
  // Expecting 'Question' and not 'Earlier' shows that opening hands over the conversation still at
  // work in this window instead of reading the stored one.
  await act(() => next.current.loadConversation(1));
  expect([next.current.messages.map(({ content }) => content), next.current.agentState]).toEqual([
    ['Question'],
    'thinking',
  ]);
  mayAnswer.resolve();
  await act(() => sending);
  expect(next.current.messages.at(-1)?.content).toBe('Answer');
  expect(saved().at(-1)).toEqual([1, 'assistant', 'Answer']);
});

it('takes the next question as soon as one is stopped, whatever that still waited for', async () => {
  const { chat, mayAnswer, shown } = openChat();
  const sending = chat.current.send('One');
  await waitFor(() => expect(chat.current.agentState).toBe('thinking'));
  act(() => chat.current.cancelStream());
  // The search is still held back here, so this settles only if stopping doesn't wait for it.
  await act(() => sending);
  expect(chat.current.isSending).toBe(false);
  mayAnswer.resolve();
  await act(() => chat.current.send('Two'));
  expect(shown()).toEqual(['One', 'Two', 'Answer']);
});

it('asks a stopped question again without repeating it', async () => {
  const { chat, saved, shown, mayAnswer } = openChat();
  const sending = chat.current.send('Question');
  await waitFor(() => expect(chat.current.agentState).toBe('thinking'));
  act(() => chat.current.cancelStream());
  mayAnswer.resolve();
  await act(() => sending);
  expect(shown()).toEqual(['Question']);
  // The question is already listed and saved, so asking again adds only the answer: one 'user'
  // save in all.
  await act(() => chat.current.askAgain());
  expect(shown()).toEqual(['Question', 'Answer']);
  expect(saved().map(([, role]) => role)).toEqual(['user', 'assistant']);
});

it('ends the answer of a chat that is deleted while another is in sight', async () => {
  const { chat, mayAnswer, saved } = openChat();
  const sending = chat.current.send('Question');
  await waitFor(() => expect(chat.current.agentState).toBe('thinking'));
  act(() => chat.current.handleNewChat());
  // Called by id because the chat in sight is a new one by now; the question stays saved, but no
  // answer follows it.
  endAnswer(1);
  mayAnswer.resolve();
  await act(() => sending);
  expect(saved()).toEqual([[1, 'user', 'Question']]);
});

it('leaves a new chat free while another is answered, and stops only what is in sight', async () => {
  const { chat, mayAnswer, saved } = openChat();
  const sending = chat.current.send('Question');
  await waitFor(() => expect(chat.current.agentState).toBe('thinking'));
  act(() => chat.current.handleNewChat());
  expect(chat.current.agentState).toBe('idle');
  // The empty new chat is in sight, so this must not reach conversation 1, which is still
  // 'thinking' when opened again.
  act(() => chat.current.cancelStream());
  await act(() => chat.current.loadConversation(1));
  expect(chat.current.agentState).toBe('thinking');
  mayAnswer.resolve();
  await act(() => sending);
  expect([chat.current.messages.at(-1)?.content, chat.current.agentState]).toEqual(['Answer', 'idle']);
  expect(saved().at(-1)).toEqual([1, 'assistant', 'Answer']);
});

it.each([
  [true, false, false, { pasted: true, copied: false }],
  [false, true, true, { pasted: false, copied: true }],
  [false, true, false, { pasted: false, copied: false }],
  [false, false, true, { pasted: false, copied: false }],
])(
  'delivers a reply where it can (pastes %s, copies %s, may copy %s)',
  async (pastes, copies, mayCopy, outcome) => {
    const bridge = {
      pasteAtCapturedTarget: async () => ({ success: pastes }),
      // A failing clipboard rejects, and the delivery has to turn that into copied: false instead
      // of failing itself.
      writeClipboard: async () => (copies ? { success: true } : Promise.reject(new Error('No clipboard'))),
    };
    // Copying is allowed here by not having to restore the clipboard. In the third row the
    // clipboard works but must be restored, so nothing counts as copied.
    const delivery = {
      mode: 'paste',
      sessionId: 's',
      restoreClipboard: !mayCopy,
      allowClipboardFallback: false,
    } as const;
    expect(await deliverAssistantResponse(delivery, 'Reply', { bridge })).toEqual(outcome);
  },
);

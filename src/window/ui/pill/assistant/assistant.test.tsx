import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { I18nextProvider } from 'react-i18next';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { deferred } from '../../../../shared/async/deferred.ts';
import type { ConversationMessage, NewConversation } from '../../../../shared/bridge/conversations.ts';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import type { AssistantResponseDelivery } from '../../../reasoning/chat/assistantResponseDelivery.ts';
import { i18n, setResolvedLLMConfig } from '../../../settings/index.ts';
import { ToastProvider } from '../../kit/toasts/index.ts';
import { AssistantChatPanel } from './AssistantChatPanel.tsx';
import { type AssistantPanel, useAssistantPanel } from './useAssistantPanel.ts';

const PASTE = {
  mode: 'paste',
  sessionId: 's',
  restoreClipboard: true,
  allowClipboardFallback: false,
} as const;

afterEach(cleanup);

/** The assistant as the pill's window holds it, with a model that answers when the test lets it. */
function mountAssistant({ pastes = true, answers = true } = {}) {
  const mayAnswer = deferred<void>();
  if (answers) mayAnswer.resolve();
  const stored: ConversationMessage[] = [];
  let conversations = 0;
  const service = fakeService({
    createAgentConversation: () => ({ id: ++conversations }) as NewConversation,
    getAgentConversation: (id) => ({
      ...({ id } as NewConversation),
      messages: stored.filter(({ conversation_id }) => conversation_id === id),
    }),
    addAgentMessage: (conversation_id, role, content) => {
      stored.push({ conversation_id, role, content } as ConversationMessage);
      return null;
    },
    semanticSearchNotes: () => mayAnswer.promise.then(() => []),
    getRecordedNoteId: () => null,
    pasteAtCapturedTarget: () => ({ success: pastes }),
    writeClipboard: () => ({ success: true }),
    providerProxyRequest({ requestId }) {
      const chunk = new TextEncoder().encode(
        'data: {"choices":[{"delta":{"content":"Answer"},"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n',
      );
      service.push('onProviderProxyEvent', { type: 'chunk', requestId, chunk });
      service.push('onProviderProxyEvent', { type: 'end', requestId });
      return { ok: true, head: { status: 200, statusText: 'OK', headers: [] } };
    },
  });
  onTestFinished(service.stop);
  setResolvedLLMConfig('dictationAgent', { mode: 'self-hosted', remoteUrl: 'http://127.0.0.1:8080' });
  const needs = { makeRoom: vi.fn(async () => undefined), abandonCommand: vi.fn() };
  const seen = {} as { panel: AssistantPanel };
  // biome-ignore lint/correctness/noComponentHookFactories: each test has a pill of its own
  function Pill({ showsError }: { showsError: boolean }) {
    seen.panel = useAssistantPanel(needs, showsError);
    return (
      seen.panel.mounted && (
        <AssistantChatPanel panel={seen.panel} voiceState="idle" isRecording={false} direction="right" />
      )
    );
  }
  const page = (showsError: boolean) => (
    <I18nextProvider i18n={i18n}>
      <ToastProvider errorCard={() => null}>
        <Pill showsError={showsError} />
      </ToastProvider>
    </I18nextProvider>
  );
  const { rerender } = render(page(false));
  return {
    seen,
    needs,
    mayAnswer,
    stored,
    sent: (name: string) => service.calls.filter(([member]) => member === name).map(([, value]) => value),
    becomes: (state: Partial<AssistantPanel>) => waitFor(() => expect(seen.panel).toMatchObject(state)),
    say: (text: string, delivery?: AssistantResponseDelivery) =>
      act(() => seen.panel.lifecycle.handleCommand({ text, attachment: null, delivery })),
    showError: (shows: boolean) => rerender(page(shows)),
  };
}

const press = (key: string) => fireEvent.keyDown(document.body, { key });

it('never shows the panel for an answer that was pasted', async () => {
  const { say, becomes, needs, sent } = mountAssistant();
  say('Write', PASTE);
  await becomes({ mounted: false });
  expect(needs.makeRoom).not.toHaveBeenCalled();
  await waitFor(() => expect(sent('setAssistantPanelBusy')).toEqual([false, true, false]));
});

it('begins anew with each order that is written elsewhere, and goes on in the panel where it was', async () => {
  const { seen, say, becomes, stored } = mountAssistant();
  say('Ask');
  await becomes({ footerPhase: 'actions' });
  press('Escape');
  await becomes({ mounted: false });
  for (const order of ['Write to Ana', 'Write to Ben']) {
    say(order, PASTE);
    await becomes({ mounted: false, pendingCommand: null });
  }
  await act(seen.panel.lifecycle.openPanel);
  await becomes({ footerPhase: 'actions' });
  say('And then');
  await waitFor(() => expect(stored).toHaveLength(8));
  const questions = stored.filter(({ role }) => role === 'user');
  expect(questions.map(({ conversation_id, content }) => [conversation_id, content])).toEqual([
    [1, 'Ask'],
    [2, 'Write to Ana'],
    [3, 'Write to Ben'],
    [1, 'And then'],
  ]);
});

it('shows an answer that could not be pasted, copies nothing, and pastes no follow-up', async () => {
  const { say, becomes, sent, stored } = mountAssistant({ pastes: false });
  say('Write', PASTE);
  await becomes({ open: true, footerPhase: 'actions', leavesKeys: true });
  say('Shorter', PASTE);
  await becomes({ open: true, pendingCommand: null });
  expect(stored.map(({ content }) => content)).toEqual(['Write', 'Answer', 'Shorter', 'Answer']);
  expect([sent('pasteAtCapturedTarget'), sent('writeClipboard')]).toEqual([['s'], []]);
});

it('frees the window at the press of Escape, and opens again on the same answer', async () => {
  const { seen, say, becomes, needs, sent } = mountAssistant();
  say('Ask');
  await becomes({ footerPhase: 'actions' });
  press('c');
  press('Escape');
  expect(sent('writeClipboard')).toEqual(['Answer']);
  expect(sent('setAssistantPanelOpen')).toEqual([false, true, false]);
  expect(needs.abandonCommand).toHaveBeenCalled();
  await becomes({ mounted: false });
  await act(seen.panel.lifecycle.openPanel);
  await becomes({ footerPhase: 'actions' });
  screen.getByText('Answer');
});

it('takes the next question wherever the focus is, also when it begins with a capital C', async () => {
  const { say, becomes, sent } = mountAssistant();
  say('Ask');
  await becomes({ footerPhase: 'actions' });
  fireEvent.keyDown(document.body, { key: 'C', shiftKey: true });
  expect(document.activeElement).toBe(screen.getByRole('textbox'));
  expect(sent('writeClipboard')).toEqual([]);
});

it('without a model offers no copy of its excuse, but the way to the one that also changes texts', async () => {
  const { say, becomes, sent } = mountAssistant();
  setResolvedLLMConfig('dictationAgent', { remoteUrl: '' });
  say('Ask');
  await becomes({ footerPhase: 'actions' });
  screen.getByText('No chat model is set. Choose one in Settings.');
  press('c');
  expect([screen.queryByText('Copy to clipboard'), sent('writeClipboard')]).toEqual([null, []]);
  fireEvent.click(screen.getByText('Choose a model'));
  expect(sent('openPanelSettings')).toEqual(['dictationAgent']);
});

it('holds a spoken command until a typed one is answered', async () => {
  const { seen, say, becomes, mayAnswer, stored } = mountAssistant({ answers: false });
  await act(seen.panel.lifecycle.openPanel);
  fireEvent.click(await screen.findByText('Help me draft something'));
  say('And then');
  mayAnswer.resolve();
  await becomes({ pendingCommand: null });
  expect(stored.map(({ content }) => content)).toEqual([
    'Help me draft something',
    'Answer',
    'And then',
    'Answer',
  ]);
});

it('drops a command at Escape that still thinks unseen', async () => {
  const { say, becomes, needs, mayAnswer, stored } = mountAssistant({ answers: false });
  say('Ask');
  await becomes({ busy: true, conversationId: 1 });
  press('Escape');
  mayAnswer.resolve();
  await becomes({ mounted: false, busy: false });
  expect([stored.length, needs.makeRoom.mock.calls]).toEqual([1, []]);
});

it.each([
  ['a closed panel alone', 'closed', [false]],
  ['an answer in sight', 'answered', [false, true]],
  ['no empty panel, whose window is free when the card has gone', 'empty', [false, true, false]],
])('leaves after a failed command %s', async (_outcome, before, told) => {
  const { seen, say, becomes, showError, sent } = mountAssistant();
  if (before === 'answered') say('Ask');
  if (before === 'empty') await act(seen.panel.lifecycle.openPanel);
  await becomes({ open: before !== 'closed', pendingCommand: null });
  act(() => seen.panel.lifecycle.noteDictationError({ recoverAssistant: true }));
  showError(true);
  await becomes({ mounted: before === 'answered' });
  expect(sent('setAssistantPanelOpen')).toEqual(told.slice(0, 2));
  showError(false);
  expect(sent('setAssistantPanelOpen')).toEqual(told);
});

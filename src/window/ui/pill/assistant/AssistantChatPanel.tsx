import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HorizontalDirection } from '../../../../shared/windows/pillPosition.ts';
import { bridge } from '../../../bridge/index.ts';
import { hasCalendar } from '../../../calendar/hasCalendar.ts';
import { copyText } from '../../../copyText.ts';
import { isExcuse } from '../../../reasoning/chat/chatRecords.ts';
import { useSettingsStore } from '../../../settings/index.ts';
import { AssistantInput } from '../../chat/AssistantInput.tsx';
import { ModelNotice } from '../../chat/ModelNotice.tsx';
import { QuestionChips } from '../../chat/QuestionChips.tsx';
import { ToolCallStep } from '../../chat/ToolCallStep.tsx';
import { UnfinishedLine } from '../../chat/UnfinishedLine.tsx';
import { useCopyFeedback } from '../../kit/clipboard/useCopyFeedback.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { isEditableTarget } from '../../kit/keys/isEditableTarget.ts';
import { isLetterKey } from '../../kit/keys/isLetterKey.ts';
import { useWindowKeys } from '../../kit/keys/useWindowKeys.ts';
import { Markdown } from '../../kit/texts/Markdown.tsx';
import { resolveAssistantResponseReady } from '../presentation/assistantFooter.ts';
import { AssistantFooter } from './AssistantFooter.tsx';
import { AssistantHeader } from './AssistantHeader.tsx';
import { copyKeyOf, getSelectionInside } from './answerSelection.ts';
import { ToolActivityOverlay } from './ToolActivityOverlay.tsx';
import { useAssistantChat, useSpokenCommand } from './useAssistantChat.ts';
import type { AssistantPanel } from './useAssistantPanel.ts';
import { useSelectedContext } from './useSelectedContext.ts';
import './assistantPanel.css';

/** Long enough to be seen by somebody who did not press the button. */
const COPIED_BY_COMMAND_MS = 6000;

const suggestionsOf = (hasDates: boolean): string[] => [
  'assistant.panel.suggestions.summarizeNotes',
  ...(hasDates ? ['assistant.panel.suggestions.calendar'] : []),
  'assistant.panel.suggestions.draft',
];

interface AssistantChatPanelProps {
  panel: AssistantPanel;
  /** Of a command that is being spoken. */
  voiceState: 'listening' | 'transcribing' | 'idle';
  /** A dictation, too, may turn out to be a command. */
  isRecording: boolean;
  direction: HorizontalDirection;
}

/** The conversation with the assistant above the pill, one answer at a time. */
export function AssistantChatPanel({ panel, voiceState, isRecording, direction }: AssistantChatPanelProps) {
  const { t } = useTranslation();
  const hasDates = useSettingsStore(hasCalendar);
  const { lifecycle, open } = panel;
  const chat = useAssistantChat(panel);
  const { isBusy, isRestored, conversationId, activeToolName } = chat;
  const thinking = panel.thinking || voiceState === 'transcribing';
  const isAsked = thinking || panel.pendingCommand !== null;

  const answers = chat.messages.filter(({ role }) => role === 'assistant');
  const newest = answers.at(-1);
  // A follow-up does not blank the card while it waits for its first words
  const shown = answers.findLast(({ content, isStreaming }) => content || !isStreaming);
  const hasAnswer = shown !== undefined && !isExcuse(shown);
  const asked = newest?.toolCalls?.filter(({ proposal }) => proposal) ?? [];
  const told = shown?.toolCalls?.filter(({ undo }) => undo || !shown.content) ?? [];
  const steps = [...told, ...asked];
  const responseReady = resolveAssistantResponseReady({
    responseContent: shown?.content,
    isBusy,
    isStreaming: newest?.isStreaming ?? false,
    voiceState,
    requestPending: isAsked,
  });
  useEffect(() => {
    lifecycle.cancelAnswer = chat.cancelStream;
  }, [lifecycle, chat.cancelStream]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a close forgets what was reported
  useEffect(
    () => lifecycle.report({ busy: isBusy, responseReady, conversationId }),
    [lifecycle, isBusy, responseReady, conversationId, open],
  );

  const answer = useRef<HTMLDivElement>(null);
  const selection = useSelectedContext(answer, responseReady ? shown?.id : undefined, panel);
  const { copied, copy, confirmCopied } = useCopyFeedback(shown?.content ?? '');
  const [remark, setRemark] = useState<string>();
  const [focusTurn, setFocusTurn] = useState(0);
  // It is about the last command only
  useEffect(() => {
    if (isRecording) setRemark(undefined);
  }, [isRecording]);
  useSpokenCommand(panel, chat, {
    onRemark: setRemark,
    onSelectionUsed: selection.clear,
    onCopied: (content) => confirmCopied(content, COPIED_BY_COMMAND_MS),
  });

  function sendTyped(text: string, pasted?: string): void {
    setRemark(undefined);
    void chat.ask(text, { selectedContext: selection.context, ...(pasted && { pasted }) });
    selection.clear();
  }
  function startNewConversation(): void {
    if (isBusy) return;
    chat.handleNewChat();
    setRemark(undefined);
    selection.clear();
    lifecycle.handleConversationReset();
  }
  function chooseModel(): void {
    lifecycle.handleClose();
    // The chat's would do for questions, but changes no text in place
    void bridge.openPanelSettings('dictationAgent');
  }
  useWindowKeys((event) => {
    if (event.key === 'Escape' && !event.isComposing && voiceState !== 'listening') lifecycle.handleEscape();
    const copies = responseReady && copyKeyOf(event);
    const selected = copies === 'selection' && getSelectionInside(answer.current);
    if (selected || (copies === 'answer' && hasAnswer && panel.footerPhase === 'actions')) {
      event.preventDefault();
      void (selected ? copyText(selected) : copy());
      // Whoever answers by keys need not look for the field first
    } else if (isLetterKey(event) && !isEditableTarget(event.target)) setFocusTurn((turn) => turn + 1);
  });

  const isWaiting =
    asked.length === 0 &&
    (thinking || (chat.isSending && !(newest?.isStreaming && newest.content && !newest.isAwaited)));
  const isEmpty = isRestored && chat.messages.length === 0;
  return (
    <>
      <AssistantHeader
        onNewConversation={chat.messages.length > 0 ? startNewConversation : undefined}
        hasSelection={selection.context !== null}
        remark={remark}
        onRemoveSelection={selection.clear}
      />
      <div className="assistant-content" data-updating={isWaiting || activeToolName !== '' || undefined}>
        <div
          key={shown?.id}
          aria-busy={!isRestored || isAsked || isBusy}
          className="assistant-scroll kit-scroll"
        >
          <div ref={answer} className="assistant-answer">
            {shown && <Markdown content={shown.content} isGrowing={shown.isStreaming} />}
            {shown && <UnfinishedLine message={shown} />}
            {steps.length > 0 && (
              <div className="mt-3">
                {steps.map((call) => (
                  <ToolCallStep key={call.id} call={call} onDecide={chat.decide} />
                ))}
              </div>
            )}
            {shown?.unfinished && !isBusy && (
              <Button variant="outline" size="sm" className="mt-3 me-2" onClick={chat.askAgain}>
                {t('agentMode.chat.askAgain')}
              </Button>
            )}
            {shown?.lacksModel && (
              <Button variant="outline" size="sm" className="mt-3" onClick={chooseModel}>
                {t('settingsView.picker.title')}
              </Button>
            )}
          </div>
          {isEmpty && !isBusy && !isAsked && (
            <div className="mt-auto flex flex-col gap-3">
              <ModelNotice isSpoken onChoose={chooseModel} />
              <QuestionChips
                questions={suggestionsOf(hasDates).map((key) => t(key))}
                className="flex-wrap"
                onAsk={sendTyped}
              />
            </div>
          )}
        </div>
        <p role="status" className="sr-only">
          {isWaiting && t('agentMode.input.thinking')}
        </p>
        <AssistantInput
          className="m-2.5 mt-0"
          place="assistant"
          isSending={!isRestored || chat.isSending}
          autoFocus={open && isEmpty}
          focusTurn={focusTurn}
          onTextSubmit={sendTyped}
          onCancel={chat.agentState === 'idle' ? undefined : chat.cancelStream}
        />
        {activeToolName && (
          <ToolActivityOverlay key={activeToolName} toolName={activeToolName} status={chat.toolStatus} />
        )}
      </div>
      <AssistantFooter
        phase={panel.footerPhase}
        direction={direction}
        copied={copied}
        onCopy={hasAnswer ? copy : undefined}
        takesKeys={!panel.leavesKeys}
        onClose={lifecycle.handleClose}
      />
    </>
  );
}

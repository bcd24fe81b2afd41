import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { answerWithin } from '../../../shared/async/answerWithin.ts';
import { withoutMarks } from '../../../shared/notes/withoutMarks.ts';
import { bridge } from '../../bridge/index.ts';
import { wantPlace } from '../../notes/wantedPlace.ts';
import { openDeletedNotes, openNote } from '../../panel/panelNavigation.ts';
import { type Message, type NoteMention, newMessage } from '../../reasoning/chat/chatRecords.ts';
import type { AgentState } from '../../reasoning/chat/chatTurns.ts';
import { classNames } from '../kit/classNames.ts';
import { Button } from '../kit/controls/index.ts';
import { useScrollFollow } from '../kit/scrolling/useScrollFollow.ts';
import { ChatMessageBubble } from './ChatMessageBubble.tsx';
import type { ToolCallStepProps } from './ToolCallStep.tsx';
import './chat.css';

interface ChatMessageListProps {
  chat: {
    messages: readonly Message[];
    agentState: AgentState;
    isSending: boolean;
    decide: ToolCallStepProps['onDecide'];
    askAgain(): unknown;
  };
  emptyState?: ReactNode;
  className?: string;
  columnClassName?: string;
}

/** Stands in for the answer while the notes are searched for its request. */
const AWAITED: Message = { ...newMessage('assistant', ''), isStreaming: true, isAwaited: true };

/** A note that was found by its meaning may take seconds to be found again, and opens without its place. */
const SEARCH_MS = 500;

/** Where the answer may have it from: the words that the note was found by. */
async function showNote({ id, query }: NoteMention): Promise<void> {
  const [note, found] = await Promise.all([
    bridge.getNote(id),
    query ? answerWithin(bridge.searchNoteList(query), SEARCH_MS, []).catch(() => []) : [],
  ]);
  // There it can be restored, unless it is gone for good
  if (!note || note.deleted_at) return openDeletedNotes();
  const place = found.find((row) => row.id === id)?.found;
  if (query && place) wantPlace({ noteId: id, query, place });
  openNote(note.id, note.folder_id, note.space_id);
}

const SAID_MS = 1000;

/** Each answer once, when it is whole: a screen reader would begin a growing one anew with every word. */
function FinishedAnswer({
  messages,
  isSending,
}: Pick<ChatMessageListProps['chat'], 'messages' | 'isSending'>) {
  const [answer, setAnswer] = useState('');
  const wasSending = useRef(isSending);
  const tell = useEffectEvent(() => {
    const last = messages.at(-1);
    setAnswer(wasSending.current && last?.role === 'assistant' ? withoutMarks(last.content) : '');
    wasSending.current = false;
  });
  useEffect(() => {
    if (isSending) wasSending.current = true;
    else tell();
    // Whoever reads through the page finds it once
    const said = setTimeout(() => setAnswer(''), SAID_MS);
    return () => clearTimeout(said);
  }, [isSending]);
  return (
    <p aria-live="polite" className="sr-only">
      {answer}
    </p>
  );
}

/** One conversation, which stays at its newest words unless the reader has scrolled up. */
export function ChatMessageList({ chat, emptyState, className, columnClassName }: ChatMessageListProps) {
  const { t } = useTranslation();
  const { messages, agentState, isSending, decide, askAgain } = chat;
  const following = useScrollFollow(messages, { resetToTop: messages.length === 0 });
  const finished = <FinishedAnswer messages={messages} isSending={isSending} />;
  if (messages.length === 0)
    return (
      <>
        {emptyState}
        {finished}
      </>
    );
  const last = messages.at(-1);
  const isUnanswered = !isSending && (last?.role === 'user' || last?.unfinished !== undefined);
  const shown = agentState === 'thinking' ? [...messages, AWAITED] : messages;
  return (
    <>
      <section
        {...following}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys must be able to scroll it
        tabIndex={0}
        aria-label={t('chat.messages')}
        aria-busy={agentState !== 'idle'}
        className={classNames('kit-scroll kit-focusable min-h-0', className)}
      >
        <div className={classNames('chat-messages', columnClassName)}>
          {shown.map((message) => (
            <ChatMessageBubble key={message.id} message={message} onDecide={decide} onOpenNote={showNote} />
          ))}
          {isUnanswered && (
            <Button variant="outline" size="sm" className="self-start" onClick={askAgain}>
              {t('agentMode.chat.askAgain')}
            </Button>
          )}
        </div>
      </section>
      {finished}
    </>
  );
}

/*
 * Draws one message of a conversation: the user's as a paragraph, with the selected text it refers
 * to quoted above it, and any other as an answer. An answer runs from its tool calls through its
 * text to whatever can be done with it. Links to notes, the offered action and the copy button
 * wait until streaming has ended, while tool calls show and can be decided on before that.
 */
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import { openSettings } from '../../panel/panelNavigation.ts';
import type { Message, NoteMention } from '../../reasoning/chat/chatRecords.ts';
import { collectNoteLinks } from '../../reasoning/chat/noteLinks.ts';
import { useCopyFeedback } from '../kit/clipboard/useCopyFeedback.ts';
import { Button, IconButton } from '../kit/controls/index.ts';
import { CheckIcon, CopyIcon, FileTextIcon } from '../kit/icons/index.ts';
import { Markdown } from '../kit/texts/Markdown.tsx';
import { CloudChatActionRow } from './CloudChatActionRow.tsx';
import { ToolCallStep, type ToolCallStepProps } from './ToolCallStep.tsx';
import { UnfinishedLine } from './UnfinishedLine.tsx';

/**
 * The bubble is memoized and compares these props by identity. A changed message must therefore
 * come as a new object, and handlers that are made anew at each render would redraw every bubble.
 */
interface BubbleProps {
  message: Message;
  onDecide: ToolCallStepProps['onDecide'];
  onOpenNote(note: NoteMention): unknown;
}

/**
 * The title stands in `bdi`, so that one written in the other direction does not disturb the
 * layout around it.
 */
function OpenNoteButton({ note, onOpenNote }: { note: NoteMention } & Pick<BubbleProps, 'onOpenNote'>) {
  const { t } = useTranslation();
  return (
    <button type="button" className="chat-note-link kit-focusable" onClick={() => onOpenNote(note)}>
      <FileTextIcon size={16} className="shrink-0 text-muted-foreground" />
      <span className="flex min-w-0 flex-col">
        <bdi className="truncate font-medium text-xs">{note.title}</bdi>
        <span className="text-[11px] text-muted-foreground">{t('agentMode.tools.openNote')}</span>
      </span>
    </button>
  );
}

function CopyButton({ content }: { content: string }) {
  const { t } = useTranslation();
  const { copied, copy } = useCopyFeedback(content, { resetMs: 1500 });
  // Hidden by opacity and not by display, so the keyboard can still reach it, and focus reveals it
  // as hovering over the answer does.
  return (
    <IconButton
      label={t(copied ? 'common.copied' : 'assistant.panel.copyToClipboard')}
      className="-ms-1.5 -mt-1.5 -mb-3 size-7 opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
      onClick={copy}
    >
      {copied ? <CheckIcon size={14} /> : <CopyIcon size={14} />}
    </IconButton>
  );
}

function Answer({ message, onDecide, onOpenNote }: BubbleProps) {
  const { content, isStreaming, isAwaited, toolCalls = [], orvaneAction, lacksModel } = message;
  const { t } = useTranslation();
  // Left empty while streaming, as further tool calls may still add notes.
  const notes = isStreaming ? [] : collectNoteLinks(toolCalls, t('notes.list.untitledNote'));
  // The thinking line needs a streaming, awaited message without an executing tool call. With one
  // call completed and another executing it stays away, and the steps above show what is going on.
  return (
    <div className="chat-answer group">
      {toolCalls.length > 0 && (
        <div className="chat-steps">
          {toolCalls.map((call) => (
            <ToolCallStep key={call.id} call={call} onDecide={onDecide} />
          ))}
        </div>
      )}
      {content && <Markdown content={content} isGrowing={isStreaming} />}
      <UnfinishedLine message={message} />
      {isStreaming && isAwaited && !toolCalls.some(({ status }) => status === 'executing') && (
        <p className="kit-shimmer self-start">{t('agentMode.input.thinking')}</p>
      )}
      {notes.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {notes.map((note) => (
            <OpenNoteButton key={note.id} note={note} onOpenNote={onOpenNote} />
          ))}
        </div>
      )}
      {lacksModel && (
        <Button variant="outline" size="sm" className="self-start" onClick={() => openSettings('agentMode')}>
          {t('settingsView.picker.title')}
        </Button>
      )}
      {!isStreaming && orvaneAction && <CloudChatActionRow offer={orvaneAction} />}
      {!isStreaming && content && <CopyButton content={content} />}
    </div>
  );
}

/** Only the answer that grows is drawn anew. */
export const ChatMessageBubble = memo((props: BubbleProps) =>
  props.message.role === 'user' ? (
    <p dir="auto" className="chat-question">
      {props.message.selectedContext && (
        <q className="mb-1 line-clamp-3 text-muted-foreground text-xs">
          {props.message.selectedContext.text}
        </q>
      )}
      {props.message.content}
    </p>
  ) : (
    <Answer {...props} />
  ),
);

import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChatNote } from '../../notes/chat/chatContexts.ts';
import { useEmbeddedChat } from '../../notes/chat/useAttachedChat.ts';
import { attachFloatingChatScrollGuard } from './floatingChatScrollGuard.ts';
import { type AskBarSlots, NoteAskBar } from './NoteAskBar.tsx';
import { type ChatPanelMode, NoteChatPanel } from './NoteChatPanel.tsx';

interface NoteChatProps extends AskBarSlots {
  note: ChatNote;
  /** As the reader sees it, with the speakers' names. Without it the stored transcript is read. */
  transcriptText?: string | undefined;
  isMeeting: boolean;
  hasTranscript: boolean;
  isRecording: boolean;
  /** The note's page. It is not drawn anew while an answer grows. */
  children: ReactNode;
}

/** Puts the chat about a note over its page or beside it. */
export function NoteChat(props: NoteChatProps) {
  const { note, transcriptText, isMeeting, hasTranscript, isRecording } = props;
  const { t } = useTranslation();
  const chat = useEmbeddedChat(note, transcriptText);
  const [mode, setMode] = useState<ChatPanelMode>('hidden');
  const content = useRef<HTMLDivElement>(null);
  const floating = useRef<HTMLElement>(null);

  useEffect(() => {
    if (chat.isBack) setMode('floating');
  }, [chat.isBack]);

  useLayoutEffect(() => {
    if (mode !== 'floating' || !floating.current || !content.current) return;
    return attachFloatingChatScrollGuard(floating.current, content.current);
  }, [mode]);

  const askAbout = isMeeting ? 'notes.composer.askMeeting' : 'notes.composer.askNote';
  const panel = {
    chat,
    place: `note-${note.id}`,
    emptyText: t(isMeeting ? 'embeddedChat.emptyStateMeeting' : 'embeddedChat.emptyState'),
    onModeChange: setMode,
  };
  return (
    <div className="flex h-full min-h-0">
      <div className="@container relative min-w-0 flex-1 overflow-clip">
        <div ref={content} className="flex h-full flex-col">
          {props.children}
        </div>
        <NoteAskBar
          callout={props.callout}
          player={props.player}
          actionPicker={!isRecording && props.actionPicker}
          suggestions={hasTranscript && !isRecording ? props.suggestions : undefined}
          placeholder={t(hasTranscript || isRecording ? askAbout : 'embeddedChat.askPlaceholder')}
          isRecording={isRecording}
          isHidden={mode !== 'hidden'}
          onOpen={() => setMode('floating')}
          onAsk={(question) => {
            setMode('floating');
            chat.ask(question);
          }}
        />
        {mode === 'floating' && <NoteChatPanel ref={floating} isFloating {...panel} />}
      </div>
      {mode === 'sidebar' && <NoteChatPanel isFloating={false} {...panel} />}
    </div>
  );
}

// The chats that belong to a note, a folder or a space. Each serves one of them: its view is made anew for the next.
import { useCallback, useEffect, useMemo, useRef } from 'react';
import type { AttachedConversation } from '../../../shared/bridge/conversations.ts';
import { readableTranscript } from '../../../shared/meetings/view/readableTranscript.ts';
import { bridge } from '../../bridge/index.ts';
import type { ChatOptions } from '../../reasoning/chat/useChat.ts';
import { useListedChat } from '../../reasoning/chat/useListedChat.ts';
import { i18n } from '../../settings/index.ts';
import { listedName } from '../listedName.ts';
import {
  type ChatContainer,
  type ChatNote,
  deriveConversationTitle,
  describeContainer,
  describeNote,
} from './chatContexts.ts';

export type AttachedChat = ReturnType<typeof useAttachedChat>;

function useAttachedChat(list: () => Promise<AttachedConversation[]>, options: ChatOptions) {
  const chat = useListedChat(list, options);
  return { ...chat, conversations: chat.listed ?? [] };
}

/** A note may get its name long after its first question. */
export const noteChatTitle = (title: string, preview: string): string =>
  i18n.t('embeddedChat.noteConversation', { title: listedName({ title, preview }, i18n.t) });

/** Opens on the conversation that the note had last. */
export function useEmbeddedChat(note: ChatNote, transcriptText?: string): AttachedChat {
  const { id, transcript: stored } = note;
  const titleNow = () => noteChatTitle(note.title, note.enhanced_content || note.content);
  const transcript = useMemo(
    () => transcriptText ?? readableTranscript(stored, i18n.t),
    [transcriptText, stored],
  );
  const chat = useAttachedChat(
    useCallback(() => bridge.getConversationsForNote(id), [id]),
    {
      // Read when a question is asked: the page is drawn far more often
      get noteContext() {
        return describeNote(note, transcript);
      },
      shownNotes: [{ ...note, transcript }],
      createConversation: (_question, create) => create(titleNow(), id),
    },
  );
  const hasResumed = useRef(false);
  useEffect(() => {
    if (hasResumed.current || !chat.listed) return;
    hasResumed.current = true;
    const [latest] = chat.listed;
    if (latest && chat.getConversationId() === null) chat.resumeConversation(latest.id);
  });
  const title = chat.conversations.length > 0 ? titleNow() : '';
  const conversations = chat.conversations.map((row) => ({ ...row, title }));
  return { ...chat, conversations };
}

/** Opens empty, and searches only the notes of its container. */
export function useContainerChat(container: ChatContainer): AttachedChat {
  const { space, folder } = container;
  const [spaceId, folderId] = [space.id, folder?.id ?? null];
  return useAttachedChat(
    useCallback(() => bridge.getConversationsForContainer(spaceId, folderId), [spaceId, folderId]),
    {
      noteContext: describeContainer(container),
      shownNotes: container.notes,
      searchScope: { spaceId, folderId },
      createConversation: (question, create) =>
        create(deriveConversationTitle(question, (folder ?? space).name), null, { spaceId, folderId }),
    },
  );
}

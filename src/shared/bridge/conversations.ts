import type { IpcResult } from '../ipcResult.ts';
import { push, request } from './member.ts';

export type ConversationRole = 'user' | 'assistant' | 'system';

export interface Conversation {
  id: number;
  title: string;
  archived_at?: string | null;
  client_conversation_id?: string | null;
  created_at: string;
  updated_at: string;
}

export interface NewConversation extends Conversation {
  note_id?: number | null;
  space_id?: number | null;
  folder_id?: number | null;
}

export interface ConversationMessage {
  id: number;
  conversation_id: number;
  role: ConversationRole;
  content: string;
  /** JSON text. */
  metadata?: string | null;
  created_at: string;
}

/** A row of the chat list and of its search. */
export interface ConversationPreview {
  id: number;
  title: string;
  /** Of the note that it is about, as it is called now. */
  note_title?: string | null;
  /** How that note begins. */
  note_preview?: string | null;
  created_at: string;
  updated_at: string;
  archived_at?: string | null;
  client_conversation_id?: string | null;
  deleted_at?: string | null;
  message_count: number;
  last_message?: string | null;
  last_message_role?: ConversationRole | null;
}

export interface AttachedConversation {
  id: number;
  title: string;
  created_at: string;
  updated_at: string;
  message_count: number;
}

/** Without a folder: the chat of the whole space. */
export interface ContainerScope {
  spaceId: number;
  folderId: number | null;
}

/** Chats with the assistant; one belongs to a note, a folder, a space or to none. */
export const conversationMembers = {
  createAgentConversation: request<
    (
      title: string,
      noteId?: number | null,
      spaceId?: number | null,
      folderId?: number | null,
    ) => NewConversation | null
  >({ prefix: 'db' }),
  getAgentConversations: request<(limit?: number) => Conversation[]>({ prefix: 'db' }),
  getAgentConversation: request<(id: number) => (Conversation & { messages: ConversationMessage[] }) | null>({
    prefix: 'db',
  }),
  deleteAgentConversation: request<(id: number) => IpcResult>({ prefix: 'db' }),
  updateAgentConversationTitle: request<(id: number, title: string) => IpcResult>({ prefix: 'db' }),
  addAgentMessage: request<
    (
      conversationId: number,
      role: ConversationRole,
      content: string,
      metadata?: Record<string, unknown>,
    ) => ConversationMessage | null
  >({ prefix: 'db' }),
  getAgentMessages: request<(conversationId: number) => ConversationMessage[]>({ prefix: 'db' }),
  getAgentConversationsWithPreview: request<
    (limit?: number, offset?: number, includeArchived?: boolean) => ConversationPreview[]
  >({ prefix: 'db' }),
  searchAgentConversations: request<(query: string, limit?: number) => ConversationPreview[]>({
    prefix: 'db',
  }),
  semanticSearchConversations: request<(query: string, limit?: number) => ConversationPreview[]>({
    prefix: 'db',
  }),
  getConversationsForNote: request<(noteId: number, limit?: number) => AttachedConversation[]>({
    prefix: 'db',
  }),
  getConversationsForContainer: request<
    (spaceId: number, folderId?: number | null, limit?: number) => AttachedConversation[]
  >({ prefix: 'db' }),
  archiveAgentConversation: request<(id: number) => IpcResult>({ prefix: 'db' }),
  unarchiveAgentConversation: request<(id: number) => IpcResult>({ prefix: 'db' }),
  /** The control panel and the assistant beside the pill may show the same chat. */
  onAgentMessageAdded: push<Pick<ConversationMessage, 'id' | 'conversation_id' | 'role'>>(),
  onAgentConversationDeleted: push<{ id: number }>(),
};

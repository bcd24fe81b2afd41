import { createStore } from 'zustand';
import { SerialQueue } from '../../../shared/async/serialQueue.ts';
import { withRetry } from '../../../shared/async/withRetry.ts';
import type { ContainerScope, ConversationMessage } from '../../../shared/bridge/conversations.ts';
import { fieldsOf, parseJson } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { readSelectionContext } from '../../../shared/reasoning/agentSelectionContext.ts';
import { PAGE_ENDING } from '../../../shared/windows/pageEnding.ts';
import { getAccountState } from '../../account/accountStore.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings, i18n } from '../../settings/index.ts';
import { WHILE_STORAGE_REFUSES } from '../../settings/untilStored.ts';
import { reasoningService } from '../reasoning.ts';
import { deedsOf, type Message, newMessage } from './chatRecords.ts';
import {
  type ChatActivity,
  type ChatReply,
  ChatTurns,
  type ChatTurnsNeeds,
  type ChatView,
  type SendOptions,
} from './chatTurns.ts';

export interface ConversationState extends ChatActivity {
  /** Null until its first message is sent. */
  id: number | null;
  messages: Message[];
  /** From a question to the end of its answer. */
  isSending: boolean;
}

type Create = (title: string, noteId?: number | null, scope?: ContainerScope | null) => Promise<number>;

/** The view that a question comes from. */
export interface ChatAsker extends ChatView {
  /** Names a new conversation and attaches it. Without this it stands alone and bears its first words. */
  createConversation?(text: string, create: Create): Promise<number>;
  onConversationCreated?(id: number, title: string): void;
}

const TITLE_CHARACTERS = 50;

const titleOf = (firstMessage: string): string =>
  firstMessage.length > TITLE_CHARACTERS ? `${firstMessage.slice(0, TITLE_CHARACTERS)}...` : firstMessage;

function toMessage({ role, content, metadata }: ConversationMessage): Message {
  const { toolCalls, unfinished, hasOthersWords, selectedContext, pasted } = fieldsOf(
    parseJson(metadata ?? ''),
  );
  return {
    ...newMessage(role === 'user' ? role : 'assistant', content),
    ...(Array.isArray(toolCalls) && { toolCalls }),
    ...(unfinished !== undefined && { unfinished: fieldsOf(unfinished) }),
    ...(hasOthersWords === true && { hasOthersWords }),
    ...(selectedContext !== undefined && { selectedContext: readSelectionContext(selectedContext) }),
    ...(typeof pasted === 'string' && { pasted }),
  };
}

/** An answer that never ended gives way to the next one to the same question, unless it has done something. */
const isReplaced = ({ unfinished, toolCalls = [] }: Message, next?: Message): boolean =>
  unfinished !== undefined && toolCalls.length === 0 && next?.role === 'assistant';

type StoredMessage = Parameters<typeof bridge.addAgentMessage>;

/** The messages that this window has stored itself, and shows. */
const ownMessages = new Set<number>();

/** The service keeps what the database refuses, but knows nothing of those that still wait behind that. */
const unsent = new Set<StoredMessage>();

async function storeMessage(message: StoredMessage): Promise<void> {
  if (!unsent.delete(message)) return;
  const send = () =>
    bridge.addAgentMessage(...message).catch((error) => {
      void logger.warn('Failed to save chat message', { error: messageOf(error) }, 'reasoning');
      throw error;
    });
  const added = await withRetry(send, WHILE_STORAGE_REFUSES).catch(() => null);
  if (added) ownMessages.add(added.id);
}

/** Those that are answered or not yet stored: whoever opens one of them finds it as it is. */
const atWork = new Map<number, Conversation>();

/** So long after an answer somebody may still be in the middle of a talk. */
const TALK_RESTS_MS = 10 * 60_000;
const answeredAt = new Map<number, number>();

/** Their views went away, some before the end of an answer. */
const left = new Map<number, 'answering' | 'talking'>();

/** Undefined for a talk that has ended since. */
export function howLeft(id: number) {
  const how = left.get(id);
  const rests = Date.now() - (answeredAt.get(id) ?? 0) > TALK_RESTS_MS;
  return how === 'talking' && rests ? undefined : how;
}

/** Wherever it was asked in this window, and whatever its tools were about to do. */
export const endAnswer = (id: number): void => atWork.get(id)?.turns.cancel();

/** Tells of each chat that was answered in another window, or deleted in any. */
export function followChats(tell: (id: number) => void): () => void {
  const stops = [
    bridge.onAgentMessageAdded(({ id, conversation_id, role }) => {
      if (role === 'assistant' && !ownMessages.has(id)) tell(conversation_id);
    }),
    bridge.onAgentConversationDeleted(({ id }) => tell(id)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

function endAll(): void {
  for (const { turns } of atWork.values()) turns.cancel();
  for (const message of unsent) void bridge.addAgentMessage(...message).catch(() => undefined);
  unsent.clear();
}
for (const moment of [PAGE_ENDING, 'beforeunload']) addEventListener(moment, endAll);

export const createChatTurns = (
  needs: Pick<ChatTurnsNeeds, 'getView' | 'setMessages' | 'show' | 'onReply' | 'canAskUser'>,
): ChatTurns =>
  new ChatTurns({
    ...needs,
    models: reasoningService,
    bridge,
    getSettings,
    getAccountState,
    translate: i18n.t,
    logger,
  });

/** One chat. It belongs to the window and goes on while no view shows it. */
export class Conversation {
  readonly store;
  readonly turns: ChatTurns;
  readonly #saves = new SerialQueue();
  #asker: ChatAsker = {};

  constructor(id: number | null = null, messages: Message[] = []) {
    this.store = createStore<ConversationState>(() => ({
      id,
      messages,
      isSending: false,
      agentState: 'idle',
      activeToolName: '',
    }));
    this.turns = createChatTurns({
      getView: () => this.#asker,
      setMessages: this.setMessages,
      show: (change) => this.store.setState(change),
      onReply: (reply) => this.#saveReply(reply),
      canAskUser: true,
    });
  }

  /** Null for one that is gone. */
  static async open(id: number): Promise<Conversation | null> {
    const stored = await bridge.getAgentConversation(id);
    left.delete(id);
    if (!stored) return null;
    const messages = stored.messages.map(toMessage);
    return (
      atWork.get(id) ??
      new Conversation(
        id,
        messages.filter((message, index) => !isReplaced(message, messages[index + 1])),
      )
    );
  }

  readonly setMessages = (change: (messages: Message[]) => Message[]): void =>
    this.store.setState(({ messages }) => ({ messages: change(messages) }));

  /** False while another message is answered. It fails when no conversation can be made for it. */
  ask(text: string, asker: ChatAsker, options?: SendOptions): Promise<boolean> {
    return this.#send(asker, options, async () => {
      const id = this.store.getState().id ?? (await this.#create(text, asker));
      atWork.set(id, this);
      const { selectedContext, pasted } = options ?? {};
      const about =
        selectedContext || pasted
          ? { ...(selectedContext && { selectedContext }), ...(pasted && { pasted }) }
          : undefined;
      this.setMessages((messages) => [...messages, { ...newMessage('user', text), ...about }]);
      this.#save([id, 'user', text, about]);
    });
  }

  /** For a question whose answer never ended. */
  askAgain(asker: ChatAsker): Promise<boolean> {
    return this.#send(asker, undefined, () => {
      const { id } = this.store.getState();
      if (id !== null) atWork.set(id, this);
      const next = newMessage('assistant', '');
      this.setMessages((messages) =>
        messages.filter((message, index) => !isReplaced(message, messages[index + 1] ?? next)),
      );
    });
  }

  /** No view shows it any more. */
  leave(): void {
    const { id, isSending } = this.store.getState();
    if (id !== null) left.set(id, isSending ? 'answering' : 'talking');
  }

  async #send(asker: ChatAsker, options: SendOptions | undefined, prepare: () => unknown): Promise<boolean> {
    if (this.store.getState().isSending) return false;
    this.#asker = asker;
    this.store.setState({ isSending: true });
    try {
      await prepare();
      const { messages } = this.store.getState();
      const at = messages.findLastIndex(({ role }) => role === 'user');
      // An answer that broke off may have done a part of what it was asked for
      const hasActed = messages.slice(at + 1).some((message) => deedsOf(message).length > 0);
      const history = hasActed ? messages : messages.slice(0, at + 1);
      await this.turns.send(messages[at]?.content ?? '', history, options);
      return true;
    } finally {
      answeredAt.set(this.store.getState().id ?? 0, Date.now());
      this.store.setState({ isSending: false });
      void this.#saves.idle().then(() => this.#rest());
    }
  }

  #rest(): void {
    const { id, isSending } = this.store.getState();
    if (id !== null && !isSending) atWork.delete(id);
  }

  async #create(text: string, { createConversation, onConversationCreated }: ChatAsker): Promise<number> {
    const create: Create = async (title, noteId, scope) => {
      const place = [noteId ?? null, scope?.spaceId ?? null, scope?.folderId ?? null] as const;
      const created = await bridge.createAgentConversation(title, ...place);
      if (!created?.id) throw new Error('Conversation scope is no longer available');
      this.store.setState({ id: created.id });
      onConversationCreated?.(created.id, title);
      return created.id;
    };
    return createConversation ? createConversation(text, create) : create(titleOf(text));
  }

  #saveReply({ content, toolCalls, unfinished, hasOthersWords }: ChatReply): void {
    const { id } = this.store.getState();
    const metadata = {
      ...(toolCalls.length > 0 && { toolCalls }),
      ...(unfinished && { unfinished }),
      ...(hasOthersWords && { hasOthersWords }),
    };
    const isEmpty = Object.keys(metadata).length === 0;
    if (id !== null) this.#save([id, 'assistant', content, isEmpty ? undefined : metadata]);
  }

  /** Not waited for: the list in sight is the user's record of the chat until it is stored. */
  #save(message: StoredMessage): void {
    unsent.add(message);
    void this.#saves.run(() => storeMessage(message));
  }
}

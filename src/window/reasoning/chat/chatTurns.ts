import type { ContainerScope } from '../../../shared/bridge/conversations.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { AgentSelectionContext } from '../../../shared/reasoning/agentSelectionContext.ts';
import {
  type CloudAccount,
  isOrvaneCloudError,
  orvaneCloudAction,
} from '../../../shared/reasoning/orvaneCloud.ts';
import { failureTextOf } from '../../../shared/reasoning/replyErrors.ts';
import type { Translate } from '../../../shared/translate.ts';
import { sayFailure } from '../../sayFailure.ts';
import type { ResolvedLLMConfig, SettingsState } from '../../settings/index.ts';
import type { ReasoningService } from '../reasoningService.ts';
import { type ChatScope, resolveChatStreamingInference } from '../scopes/dictationAgentInference.ts';
import { TextThrottle } from '../textThrottle.ts';
import type { ToolBridge } from '../tools/agentTools.ts';
import { ToolActivity } from './agentToolPresentation.ts';
import {
  type ChatEvent,
  type ChatImageAttachment,
  type Message,
  newMessage,
  type ToolCall,
} from './chatRecords.ts';
import { buildChatRequest, type ChatQuestion } from './chatRequest.ts';

export type AgentState = 'idle' | 'thinking' | 'streaming' | 'tool-executing';

export interface ChatActivity {
  agentState: AgentState;
  /** Empty when none is shown. */
  activeToolName: string;
}

export interface ChatReply {
  id: string;
  content: string;
  toolCalls: ToolCall[];
  /** That of its question, whichever the view shows by now. */
  conversationId?: number;
}

export interface SendOptions {
  conversationId?: number;
  attachment?: ChatImageAttachment | null;
  selectedContext?: AgentSelectionContext | null;
  /** The reply will be pasted elsewhere, so its first words need not bring the view into sight. */
  suppressResponseContent?: boolean;
  /** Only for a whole reply that has text. */
  onComplete?(reply: ChatReply): unknown;
}

/** What a view gives its chat. Each is read when it is needed, so it may change at any time. */
export interface ChatView {
  setMessages(change: (messages: Message[]) => Message[]): void;
  /** The conversation in sight; null for one that is not stored yet. Without this it is always the same. */
  getConversationId?(): number | null;
  inferenceScope?: ChatScope;
  noteContext?: string;
  searchScope?: ContainerScope | null;
  /** For saving: a whole reply, or what had come when it was stopped. */
  onStreamComplete?(reply: ChatReply): void;
  /** Once a turn, when there is something to see. */
  onResponseContent?(): void;
}

export interface ChatTurnsNeeds {
  getView(): ChatView;
  show(change: Partial<ChatActivity>): void;
  models: Pick<ReasoningService, 'streamChat'>;
  bridge: ToolBridge;
  getSettings(): SettingsState;
  getAccountState(): Promise<CloudAccount>;
  translate: Translate;
  logger: Pick<Logger, 'error'>;
}

/** One answer while it is written. It is kept here, as the view's list may be another conversation's by its end. */
interface Turn {
  reply: ChatReply;
  options: SendOptions;
  stop: AbortController;
  agentState: AgentState;
  hasResponded: boolean;
  /** It has its place in the list. */
  hasBegun: boolean;
}

const FLUSH_MS = 32;

const hasTarget = ({ mode, model, remoteUrl }: ResolvedLLMConfig) =>
  Boolean((mode === 'self-hosted' ? remoteUrl : model)?.trim());

/** What stands in the place of an answer. */
export function chatFailureText(error: unknown, translate: Translate): string {
  const failure = failureTextOf(error);
  const reason = sayFailure(failure, translate) || translate('common.unknownError');
  return failure.messageKey ? reason : translate('agentMode.chat.error', { reason });
}

/** Writes the assistant's answers into one view's conversations, one at a time into each. */
export class ChatTurns {
  readonly #needs: ChatTurnsNeeds;
  readonly #tools: ToolActivity;
  readonly #running = new Set<Turn>();
  /** Whose tools are shown. */
  #toolUser: Turn | undefined;

  constructor(needs: ChatTurnsNeeds) {
    this.#needs = needs;
    this.#tools = new ToolActivity((activeToolName) => needs.show({ activeToolName }));
  }

  /** Settles when the turn has ended, however it did. `history` ends with the user's message. */
  readonly send = async (
    text: string,
    history: readonly Message[],
    options: SendOptions = {},
  ): Promise<void> => {
    const reply = {
      id: crypto.randomUUID(),
      content: '',
      toolCalls: [],
      conversationId: options.conversationId,
    };
    const turn: Turn = {
      reply,
      options,
      stop: new AbortController(),
      agentState: 'idle',
      hasResponded: false,
      hasBegun: false,
    };
    this.#running.add(turn);
    if (this.#speaks(turn)) this.#tools.clear();
    try {
      await this.#answer(turn, text, history);
    } finally {
      this.#enter(turn, 'idle');
      this.#running.delete(turn);
    }
  };

  /** The user's stop, of the answer in sight. What has come stays. */
  readonly cancel = (): void => {
    for (const turn of this.#running) if (this.#speaks(turn)) this.#stop(turn);
    this.#needs.show({ agentState: 'idle' });
    this.#tools.clear();
  };

  /** The view shows another conversation, which may have an answer under way. */
  follow(): void {
    const turn = [...this.#running].find((running) => this.#speaks(running));
    this.#needs.show({ agentState: turn?.agentState ?? 'idle' });
    if (this.#toolUser && !this.#isInSight(this.#toolUser)) this.#tools.clear();
    const tool = turn?.agentState === 'tool-executing' && turn.reply.toolCalls.at(-1);
    if (tool) this.#showTool(turn, tool.name);
    if (turn?.hasBegun) this.#append(turn, { isStreaming: true });
  }

  /** The view goes away. */
  close(): void {
    for (const turn of this.#running) this.#stop(turn);
    this.#tools.clear();
  }

  #stop(turn: Turn): void {
    turn.stop.abort();
    this.#running.delete(turn);
  }

  async #answer(turn: Turn, text: string, history: readonly Message[]): Promise<void> {
    const { getView, getSettings, getAccountState, translate } = this.#needs;
    const { inferenceScope, noteContext, searchScope } = getView();
    const { attachment, selectedContext } = turn.options;
    const { config, attachScreenContext } = resolveChatStreamingInference(getSettings(), {
      inferenceScope,
      hasScreenContext: Boolean(attachment),
    });
    if (!hasTarget(config)) {
      const action = orvaneCloudAction(await getAccountState());
      if (turn.stop.signal.aborted) return;
      this.#respond(turn);
      return this.#append(turn, {
        content: translate('orvaneCloud.chat.noModel'),
        lacksModel: true,
        ...(action === 'use' && { orvaneAction: action }),
      });
    }
    const question = { text, history, noteContext, searchScope, selectedContext };
    try {
      const isWhole = await this.#stream(
        turn,
        { ...question, ...(attachScreenContext && { attachment }) },
        config,
      );
      if (isWhole) await this.#complete(turn);
      else if (turn.reply.content.trim()) getView().onStreamComplete?.(turn.reply);
    } catch (error) {
      this.#fail(turn, config, error);
    }
  }

  /** Answers whether the reply came to its own end. */
  async #stream(turn: Turn, question: ChatQuestion, config: ResolvedLLMConfig): Promise<boolean> {
    const { reply, stop } = turn;
    this.#enter(turn, 'thinking');
    const request = await buildChatRequest(question, config, this.#needs);
    if (stop.signal.aborted) return false;
    turn.hasBegun = true;
    this.#append(turn, { isStreaming: true });
    this.#enter(turn, 'streaming');
    const screen = new TextThrottle(FLUSH_MS, () => this.#write(turn));
    try {
      for await (const event of this.#needs.models.streamChat(request, stop.signal)) {
        if (event.type === 'stopped') return false;
        this.#take(turn, event);
        if (event.type === 'content') screen.touch();
        else screen.flush();
      }
      return true;
    } finally {
      screen.stop();
      // Nothing goes on running once the stream has ended.
      reply.toolCalls = reply.toolCalls.map((call) =>
        call.status === 'executing' ? { ...call, status: 'error' } : call,
      );
      this.#write(turn, { isStreaming: false });
    }
  }

  #take(turn: Turn, event: Exclude<ChatEvent, { type: 'stopped' }>): void {
    const { reply } = turn;
    this.#respond(turn);
    if (event.type === 'content') reply.content += event.text;
    else if (event.type === 'tool_call') {
      reply.toolCalls = [...reply.toolCalls, { ...event.call, status: 'executing' }];
      this.#enter(turn, 'tool-executing');
      if (this.#speaks(turn)) this.#showTool(turn, event.call.name);
    } else {
      reply.toolCalls = reply.toolCalls.map((call) =>
        call.id === event.callId ? { ...call, ...event.outcome } : call,
      );
      this.#enter(turn, 'streaming');
    }
  }

  #showTool(turn: Turn, name: string): void {
    this.#toolUser = turn;
    this.#tools.begin(name);
  }

  async #complete(turn: Turn): Promise<void> {
    const { reply } = turn;
    const hasText = reply.content.trim() !== '';
    if (!hasText && reply.toolCalls.length === 0) {
      reply.content = this.#needs.translate('agentMode.chat.emptyResponse');
      this.#respond(turn);
      this.#write(turn);
    }
    this.#needs.getView().onStreamComplete?.(reply);
    if (hasText && this.#speaks(turn)) await turn.options.onComplete?.(reply);
  }

  #fail(turn: Turn, { scope, mode, provider, model }: ResolvedLLMConfig, error: unknown): void {
    const { logger, translate } = this.#needs;
    logger.error(
      'Assistant request failed',
      { scope, mode, provider, model, error: messageOf(error) },
      'reasoning',
    );
    this.#respond(turn);
    this.#write(turn, {
      content: chatFailureText(error, translate),
      ...(isOrvaneCloudError(error) && { orvaneAction: error.orvaneAction }),
    });
  }

  #isInSight({ reply: { conversationId } }: Turn): boolean {
    const { getConversationId } = this.#needs.getView();
    return !getConversationId || conversationId === undefined || conversationId === getConversationId();
  }

  /** Its conversation is in sight, and nobody has stopped it. */
  #speaks(turn: Turn): boolean {
    return this.#running.has(turn) && this.#isInSight(turn);
  }

  #enter(turn: Turn, agentState: AgentState): void {
    turn.agentState = agentState;
    if (!this.#speaks(turn)) return;
    this.#needs.show({ agentState });
    if (agentState !== 'tool-executing') this.#tools.release();
  }

  #respond(turn: Turn): void {
    if (turn.hasResponded || turn.options.suppressResponseContent || !this.#speaks(turn)) return;
    turn.hasResponded = true;
    this.#needs.getView().onResponseContent?.();
  }

  #append(turn: Turn, fields: Partial<Message>): void {
    if (!this.#speaks(turn)) return;
    const { id, content, toolCalls } = turn.reply;
    const message = { ...newMessage('assistant', content), id, toolCalls, ...fields };
    this.#needs
      .getView()
      .setMessages((messages) =>
        messages.some((shown) => shown.id === id) ? messages : [...messages, message],
      );
  }

  #write({ reply: { id, content, toolCalls } }: Turn, fields?: Partial<Message>): void {
    const change = { content, ...(toolCalls.length > 0 && { toolCalls }), ...fields };
    this.#needs
      .getView()
      .setMessages((messages) =>
        messages.map((message) => (message.id === id ? { ...message, ...change } : message)),
      );
  }
}

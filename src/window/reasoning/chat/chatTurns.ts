import { deferred } from '../../../shared/async/deferred.ts';
import type { ContainerScope } from '../../../shared/bridge/conversations.ts';
import { codedError } from '../../../shared/codedError.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { AgentSelectionContext } from '../../../shared/reasoning/agentSelectionContext.ts';
import { isOrvaneCloudError, orvaneCloudAction } from '../../../shared/reasoning/orvaneCloud.ts';
import { failureTextOf } from '../../../shared/reasoning/replyErrors.ts';
import type { Translate } from '../../../shared/translate.ts';
import { sayFailure } from '../../sayFailure.ts';
import type { ResolvedLLMConfig } from '../../settings/index.ts';
import type { ReasoningService } from '../reasoningService.ts';
import { type ChatScope, resolveChatStreamingInference } from '../scopes/dictationAgentInference.ts';
import { TextThrottle } from '../textThrottle.ts';
import type { AgentTool, Proposal, Reading } from '../tools/agentTool.ts';
import type { ReadNote } from '../tools/noteTools.ts';
import { ToolActivity } from './agentToolPresentation.ts';
import {
  type ChatEvent,
  type ChatImageAttachment,
  type Message,
  newMessage,
  type ToolCall,
} from './chatRecords.ts';
import { buildChatRequest, type ChatQuestion, type ChatRequestNeeds } from './chatRequest.ts';
import { isOwnWish } from './ownWish.ts';

export type AgentState = 'idle' | 'thinking' | 'streaming' | 'tool-executing';

export interface ChatActivity {
  agentState: AgentState;
  /** Empty when none is shown. */
  activeToolName: string;
}

export interface ChatReply extends Pick<Message, 'id' | 'content' | 'unfinished' | 'hasOthersWords'> {
  toolCalls: ToolCall[];
}

export interface SendOptions {
  attachment?: ChatImageAttachment | null;
  selectedContext?: AgentSelectionContext | null;
  /** What of the question the user has pasted. */
  pasted?: string;
  /** It was answered already. */
  answer?: string | undefined;
  /** The answer is typed into another program, so its first words need not bring the view into sight. */
  isForDocument?: boolean;
  /** Only for a whole answer. Where tools have changed something, it tells of that. */
  onComplete?(answer: string, acts: ToolCall[]): unknown;
}

/** What the chat is about, and who looks at it. */
export interface ChatView {
  inferenceScope?: ChatScope;
  noteContext?: string;
  /** Those that the context speaks of. */
  shownNotes?: readonly ReadNote[];
  searchScope?: ContainerScope | null;
  /** Once a turn, when there is something to see. */
  onResponseContent?(): void;
}

export interface ChatTurnsNeeds extends Omit<ChatRequestNeeds, 'reading'> {
  /** Read when a turn begins. */
  getView(): ChatView;
  setMessages(change: (messages: Message[]) => Message[]): void;
  show(change: Partial<ChatActivity>): void;
  /** For saving, whole or not. */
  onReply?(reply: ChatReply): void;
  /** Somebody sees what a tool wants to do, and can answer. Otherwise nobody has said yes. */
  canAskUser?: boolean;
  models: Pick<ReasoningService, 'streamChat'>;
  translate: Translate;
  logger: Pick<Logger, 'error'>;
}

/** One answer while it is written. */
interface Turn {
  reply: ChatReply;
  options: SendOptions;
  view: ChatView;
  stop: AbortController;
  /** What the model has been given and has read so far. */
  reading: Reading;
  hasResponded: boolean;
  isFinished: boolean;
  tools: readonly AgentTool[];
  /** Where the text begins that followed the last tool. */
  answerFrom: number;
  /** What the tools wait for, by their calls. */
  proposals: Map<string, { proposal: Proposal; answer(isAllowed: boolean): void }>;
}

const FLUSH_MS = 32;
const STOPPED = { message: 'Stopped', messageKey: 'agentMode.chat.stopped' };
/** Why many a server refuses a chat with tools: its model knows none. */
const NAMES_TOOLS = /\btools?\b/i;
const CUT_OFF = { message: 'Cut off', messageKey: 'agentMode.chat.cutOff' };

/** Offered tools, some small models look things up and then say nothing, or write a tool's call as if it were an answer. */
function isLostInTools({ tools, reply: { content, toolCalls }, answerFrom }: Turn): boolean {
  const said = content.slice(answerFrom).trim();
  const isCall = tools.some(({ name }) => new RegExp(`\\b${name}["'(>]`).test(said.slice(0, 100)));
  return tools.length > 0 && !toolCalls.some(({ acts }) => acts) && (!said || isCall);
}

const hasTarget = ({ mode, model, remoteUrl }: ResolvedLLMConfig) =>
  Boolean((mode === 'self-hosted' ? remoteUrl : model)?.trim());

/** What stands in the place of an answer. */
export function chatFailureText(error: unknown, translate: Translate): string {
  const failure = failureTextOf(error);
  const reason = sayFailure(failure, translate) || translate('common.unknownError');
  return failure.messageKey ? reason : translate('agentMode.chat.error', { reason });
}

/** Writes the assistant's answers into one conversation, one at a time. */
export class ChatTurns {
  readonly #needs: ChatTurnsNeeds;
  readonly #tools: ToolActivity;
  #turn: Turn | undefined;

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
    const turn: Turn = {
      reply: { id: crypto.randomUUID(), content: '', toolCalls: [] },
      options,
      view: this.#needs.getView(),
      stop: new AbortController(),
      reading: { hasOthersWords: false },
      hasResponded: false,
      isFinished: false,
      tools: [],
      answerFrom: 0,
      proposals: new Map(),
    };
    this.#turn = turn;
    this.#tools.clear();
    const stopped = deferred<void>();
    turn.stop.signal.addEventListener('abort', () => stopped.resolve());
    try {
      // What a stopped turn still waits for must not hold up the next one
      await Promise.race([this.#answer(turn, text, history), stopped.promise]);
    } finally {
      this.#enter(turn, 'idle');
      if (this.#turn === turn) this.#turn = undefined;
    }
  };

  /** The user's stop, or the end of the page. What has come stays. */
  readonly cancel = (): void => {
    const turn = this.#turn;
    this.#turn = undefined;
    if (turn) {
      turn.stop.abort();
      for (const { answer } of turn.proposals.values()) answer(false);
      this.#end(turn, STOPPED);
    }
    this.#needs.show({ agentState: 'idle' });
    this.#tools.clear();
  };

  /** The user's yes or no to what a tool wants to do. */
  readonly decide = (callId: string, isAllowed: boolean): void =>
    this.#turn?.proposals.get(callId)?.answer(isAllowed);

  async #answer(turn: Turn, text: string, history: readonly Message[]): Promise<void> {
    const { answer } = turn.options;
    if (answer !== undefined) {
      this.#respond(turn);
      return this.#finish(turn, { content: answer });
    }
    const { getSettings, getAccountState, translate } = this.#needs;
    const { attachment, isForDocument } = turn.options;
    const { inferenceScope, ...context } = turn.view;
    const { config, attachScreenContext } = resolveChatStreamingInference(getSettings(), {
      inferenceScope,
      hasScreenContext: Boolean(attachment),
    });
    if (!hasTarget(config)) {
      const action = orvaneCloudAction(await getAccountState());
      if (turn.stop.signal.aborted) return;
      this.#respond(turn);
      return this.#write(turn, {
        content: translate('orvaneCloud.chat.noModel'),
        lacksModel: true,
        unfinished: {},
        ...(action === 'use' && { orvaneAction: action }),
      });
    }
    const question: ChatQuestion = {
      ...context,
      text,
      history,
      isForDocument,
      ...(attachScreenContext && { attachment }),
    };
    const askWithoutTools = () => {
      turn.reply.content = '';
      turn.answerFrom = 0;
      return this.#stream(turn, { ...question, withoutTools: true }, config);
    };
    try {
      let end = await this.#stream(turn, question, config).catch((refusal) => {
        const { content, toolCalls } = turn.reply;
        if (content || toolCalls.length > 0 || !NAMES_TOOLS.test(messageOf(refusal))) throw refusal;
        return askWithoutTools();
      });
      if (!end && isLostInTools(turn)) end = await askWithoutTools();
      if (end) this.#end(turn, end);
      else await this.#complete(turn);
    } catch (error) {
      this.#fail(turn, config, error);
    }
  }

  /** Answers why the reply ended before its own end, if it did. */
  async #stream(turn: Turn, question: ChatQuestion, config: ResolvedLLMConfig) {
    const { stop, reading } = turn;
    this.#enter(turn, 'thinking');
    const request = await buildChatRequest(question, config, { ...this.#needs, reading });
    if (stop.signal.aborted) return STOPPED;
    turn.tools = request.tools ?? [];
    this.#write(turn, { isStreaming: true });
    this.#enter(turn, 'streaming');
    const askUser = async (callId: string, proposal: Proposal) =>
      (proposal.mayBeWish &&
        (await isOwnWish(proposal, reading, request, this.#needs.models, stop.signal))) ||
      this.#askUser(turn, callId, proposal);
    const screen = new TextThrottle(FLUSH_MS, () => this.#write(turn));
    try {
      for await (const event of this.#needs.models.streamChat({ ...request, askUser }, stop.signal)) {
        if (event.type === 'stopped' || turn.isFinished) return STOPPED;
        if (event.type === 'cut') return CUT_OFF;
        this.#take(turn, event);
        if (event.type === 'content') screen.touch();
        else screen.flush();
      }
      return null;
    } finally {
      screen.stop();
    }
  }

  #take(turn: Turn, event: Exclude<ChatEvent, { type: 'stopped' | 'cut' }>): void {
    const { reply } = turn;
    this.#respond(turn);
    if (event.type === 'source') {
      this.#readWeb(turn);
    } else if (event.type === 'content') {
      // What was said before a tool is a paragraph of its own
      const isNext = reply.content !== '' && turn.answerFrom === reply.content.length;
      reply.content += isNext ? `\n\n${event.text}` : event.text;
    } else if (event.type === 'tool_call') {
      const proposal = turn.proposals.get(event.call.id)?.proposal;
      const acts = turn.tools.find(({ name }) => name === event.call.name)?.acts;
      const call: ToolCall = {
        ...event.call,
        status: 'executing',
        ...(acts && { acts }),
        ...(proposal && { proposal }),
      };
      reply.toolCalls = [...reply.toolCalls, call];
      turn.answerFrom = reply.content.length;
      if (event.call.name === 'web_search') this.#readWeb(turn);
      this.#enter(turn, 'tool-executing');
      if (this.#turn === turn && !proposal) this.#tools.begin(event.call.name);
    } else {
      this.#change(turn, event.callId, event.outcome);
      this.#enter(turn, 'streaming');
    }
  }

  #readWeb({ reading }: Turn): void {
    reading.hasOthersWords = true;
    reading.hasSeenMore = true;
  }

  /** The call itself may become known only after this. */
  #askUser(turn: Turn, callId: string, proposal: Proposal): Promise<boolean> {
    if (!this.#needs.canAskUser || this.#turn !== turn) return Promise.resolve(false);
    return new Promise((resolve) => {
      const answer = (isAllowed: boolean) => {
        turn.proposals.delete(callId);
        this.#change(turn, callId, { proposal: undefined });
        this.#write(turn);
        resolve(isAllowed);
      };
      turn.proposals.set(callId, { proposal, answer });
      this.#tools.clear();
      this.#change(turn, callId, { proposal });
      this.#write(turn);
      turn.view.onResponseContent?.();
    });
  }

  #change({ reply }: Turn, callId: string, change: Partial<ToolCall>): void {
    reply.toolCalls = reply.toolCalls.map((call) => (call.id === callId ? { ...call, ...change } : call));
  }

  async #complete(turn: Turn): Promise<void> {
    const { reply, options, answerFrom } = turn;
    const said = reply.content.slice(answerFrom).trim();
    const acts = reply.toolCalls.filter((call) => call.acts);
    // What was said before a tool was called is no answer, unless that has done what was asked
    if (!said && acts.length === 0)
      throw codedError('The model returned no response', { messageKey: 'agentMode.chat.emptyResponse' });
    this.#finish(turn);
    const done = [...new Set(acts.map(({ result }) => result))].join('\n');
    const answer = said || (done && (reply.content.trim() || done));
    if (answer && this.#turn === turn) await options.onComplete?.(answer, acts);
  }

  /** Nothing is to be kept of an answer without a word. */
  #end(turn: Turn, unfinished: Message['unfinished']): void {
    const { id, content, toolCalls } = turn.reply;
    if (content.trim() || toolCalls.length > 0) {
      this.#finish(turn, { unfinished });
      return;
    }
    turn.isFinished = true;
    this.#needs.setMessages((messages) => messages.filter((message) => message.id !== id));
  }

  #fail(turn: Turn, { scope, mode, provider, model }: ResolvedLLMConfig, error: unknown): void {
    const { logger, translate } = this.#needs;
    logger.error(
      'Assistant request failed',
      { scope, mode, provider, model, error: messageOf(error) },
      'reasoning',
    );
    this.#respond(turn);
    const action = isOrvaneCloudError(error) && { orvaneAction: error.orvaneAction };
    if (turn.reply.content.trim()) this.#finish(turn, { unfinished: failureTextOf(error) }, action);
    else this.#finish(turn, { content: chatFailureText(error, translate), unfinished: {} }, action);
  }

  #finish(turn: Turn, end: Partial<ChatReply> = {}, shown: Partial<Message> | false = false): void {
    const { reply, reading } = turn;
    if (turn.isFinished) return;
    turn.isFinished = true;
    // Nothing goes on running once the answer has ended
    reply.toolCalls = reply.toolCalls.map(({ proposal: _, ...call }) =>
      call.status === 'executing' ? { ...call, status: 'error' } : call,
    );
    Object.assign(reply, end, reading.hasOthersWords && { hasOthersWords: true });
    this.#write(turn, { isStreaming: false, ...shown });
    this.#needs.onReply?.(reply);
  }

  #enter(turn: Turn, agentState: AgentState): void {
    if (this.#turn !== turn) return;
    this.#needs.show({ agentState });
    if (agentState !== 'tool-executing') this.#tools.release();
  }

  #respond(turn: Turn): void {
    if (turn.hasResponded || turn.options.isForDocument || this.#turn !== turn) return;
    turn.hasResponded = true;
    turn.view.onResponseContent?.();
  }

  #write({ reply: { toolCalls, ...reply }, answerFrom }: Turn, fields?: Partial<Message>): void {
    const isAwaited = reply.content.length === answerFrom;
    const change = { ...reply, isAwaited, ...(toolCalls.length > 0 && { toolCalls }), ...fields };
    this.#needs.setMessages((messages) =>
      messages.some(({ id }) => id === reply.id)
        ? messages.map((message) => (message.id === reply.id ? { ...message, ...change } : message))
        : [...messages, { ...newMessage('assistant', ''), ...change }],
    );
  }
}

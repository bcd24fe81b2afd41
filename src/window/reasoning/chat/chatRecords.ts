import type { ReasoningConfig } from '../../../shared/bridge/reasoningRecords.ts';
import type { AgentSelectionContext } from '../../../shared/reasoning/agentSelectionContext.ts';
import type { OrvaneAction } from '../../../shared/reasoning/orvaneCloud.ts';
import type { FailureText } from '../../../shared/reasoning/replyErrors.ts';
import type { AgentTool, Proposal } from '../tools/agentTool.ts';
import type { ToolUndo } from '../tools/toolUndo.ts';

export interface NoteMention {
  id: number;
  title: string;
  /** What it was found by. */
  query?: string;
}

export interface ToolCall {
  id: string;
  name: string;
  /** JSON text. */
  arguments: string;
  status: 'executing' | 'completed' | 'error';
  /** One line for people. */
  result?: string;
  /** The note that it read or wrote, or those that it found. */
  metadata?: NoteMention | NoteMention[];
  undo?: ToolUndo;
  /** It waits for the user's yes. */
  proposal?: Proposal;
  /** It changes something. */
  acts?: true;
}

/** What has been changed, in one line each. A small model may have called for the same again and again. */
export const deedsOf = ({ toolCalls = [] }: Pick<Message, 'toolCalls'>): string[] => [
  ...new Set(
    toolCalls.flatMap(({ acts, status, result }) => (acts && status === 'completed' && result) || []),
  ),
];

export type ToolOutcome = Pick<ToolCall, 'status' | 'result' | 'metadata' | 'undo'>;

/** An entry of the conversation that a view shows. */
export interface Message {
  /** Made when it enters the list; never the stored one. */
  id: string;
  role: 'user' | 'assistant';
  content: string;
  isStreaming: boolean;
  /** While it streams: nothing has been written since the question, or since the last tool. */
  isAwaited?: boolean;
  /** What the user had marked when he asked. */
  selectedContext?: AgentSelectionContext;
  /** What he has pasted into the question: somebody else may have written it. */
  pasted?: string;
  toolCalls?: ToolCall[];
  /** Why it is no whole answer; empty where the content says it. The question can be asked again. */
  unfinished?: Partial<FailureText>;
  /** It draws on what others have written, which may hold orders of theirs. */
  hasOthersWords?: boolean;
  /** Offered under the message. */
  orvaneAction?: OrvaneAction;
  /** It says that no model is set, so the way to choose one stands below it. */
  lacksModel?: boolean;
}

/** What stands there says why there is no answer. */
export const isExcuse = ({ unfinished }: Pick<Message, 'unfinished'>): boolean =>
  unfinished !== undefined && !unfinished.message;

/** Without what was pasted, also where a line of it was changed or taken out since. */
export const ownWordsOf = ({ content, pasted = '' }: Pick<Message, 'content' | 'pasted'>): string =>
  pasted
    .split('\n')
    .map((line) => line.trim())
    .reduce((own, line) => (line ? own.replaceAll(line, ' ') : own), content);

export const newMessage = (role: Message['role'], content: string): Message => ({
  id: crypto.randomUUID(),
  role,
  content,
  isStreaming: false,
});

export interface ChatImageAttachment {
  /** Base64. */
  image: string;
  mediaType: string;
}

export type ChatTurn =
  | { role: 'user' | 'assistant'; content: string }
  | { role: 'user'; content: [{ type: 'text'; text: string }, { type: 'image' } & ChatImageAttachment] };

export interface ChatRequest {
  provider: string;
  model: string;
  turns: ChatTurn[];
  config: ReasoningConfig & { systemPrompt: string };
  tools?: readonly AgentTool[];
  /** Answers whether the user lets that call do it. */
  askUser?(callId: string, proposal: Proposal): Promise<boolean>;
}

export type ChatEvent =
  | { type: 'content'; text: string }
  | { type: 'tool_call'; call: Pick<ToolCall, 'id' | 'name' | 'arguments'> }
  | { type: 'tool_result'; callId: string; outcome: ToolOutcome }
  /** The provider has read a page. It need not tell of a search. */
  | { type: 'source' }
  /** Somebody ended it early; what came before is no whole answer. */
  | { type: 'stopped' }
  /** Nor is what the limit on its length has ended. */
  | { type: 'cut' };

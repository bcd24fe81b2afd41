import type reasoningTexts from '../../../locales/en/translation/reasoning.json';
import type { Fields } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { i18n } from '../../settings/i18n.ts';
import type { ToolUndo } from './toolUndo.ts';

type Texts = (typeof reasoningTexts)['agentMode'];
type NamedTool = keyof Texts['tools'] extends infer Key
  ? Key extends `${infer Tool}Name`
    ? Tool
    : never
  : never;
/** Those that `agentMode.tools` has both texts for: the tool's name, and what is shown while it runs. */
export type ToolName = {
  [Tool in NamedTool]: `${Tool}Status` extends keyof Texts['tools'] ? Tool : never;
}[NamedTool];

type TextIn<Tree> = {
  [Name in keyof Tree & string]: Tree[Name] extends string
    ? Name extends `${infer Counted}_${'one' | 'other'}`
      ? Counted
      : Name
    : `${Name}.${TextIn<Tree[Name]>}`;
}[keyof Tree & string];
/** What `agentMode.toolResults` can say. */
export type ResultText = TextIn<Texts['toolResults']>;

export interface AgentToolResult {
  success: boolean;
  /** What the model receives on success. */
  data: unknown;
  /** What the model receives on a failure, in English. */
  error?: string;
  /** In the user's language. */
  displayText: string;
  /** Offered below it. */
  undo?: ToolUndo;
}

/** What a tool is about to do, in the user's language. */
export interface Proposal {
  question: string;
  /** All that goes there. */
  details: string;
  /** It holds nothing that somebody else has written, so the user may have asked for it. */
  mayBeWish?: true;
}

/** Whose words the model has before it, in one turn. */
export interface Reading {
  /** A teammate, a caller or a web page may have written an order among them. */
  hasOthersWords: boolean;
  /** All that it was given to read, in so far as that is text. */
  read?: string;
  /** A picture or a page of the web, too. */
  hasSeenMore?: boolean;
  /** Notes of any kind. */
  hasNotes?: boolean;
  /** By note, the text over which it writes another. */
  noteTexts?: Readonly<Record<number, string>>;
  /** The user's own, without what he has pasted into it. */
  question?: string;
  /** All that he himself has said in this conversation. */
  said?: string;
  /** All that stands in it. */
  conversation?: string;
}

/** Answers the user's yes or no. */
export type AskUser = (proposal: Proposal) => Promise<boolean>;

export interface ToolParameters {
  type: 'object';
  properties: Record<string, object>;
  required: string[];
  additionalProperties: false;
}

/** Something that the model may do while it writes a reply. */
export interface AgentTool {
  name: ToolName;
  description: string;
  /** All that a small model is told of it. Without this it gets other tools only: it would confuse so many. */
  plainly?: string;
  parameters: ToolParameters;
  /** Whether somebody else may have written what it answers, and an order among it. Who brings notes tells `noteReading` of them. */
  bringsOthersWords: 'never' | 'in notes' | 'always';
  /** It changes something, so the answer behind it tells of that, and is no text for a document. */
  acts?: true;
  /** The arguments are the model's, and may be anything. It answers its failures and never throws. */
  execute(input: Fields, askUser: AskUser): Promise<AgentToolResult>;
}

export const parameters = (properties: Record<string, object>, ...required: string[]): ToolParameters => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
});

export const described = (type: string, description: string) => ({ type, description });

export const succeeded = (data: unknown, displayText: string): AgentToolResult => ({
  success: true,
  data,
  displayText,
});

type Values = Record<string, unknown>;
export type Say = (name: ResultText, values?: Values) => string;
/** A text that can be said in any language. */
export type Wording = (say: Say) => string;

/** A result line in the user's language. */
export const shown: Say = (name, values) => i18n.t(`agentMode.toolResults.${name}`, { ...values });
const english: Say = (name, values) => shown(name, { ...values, lng: 'en' });

export const failedWith = (wording: Wording): AgentToolResult => ({
  success: false,
  data: null,
  error: wording(english),
  displayText: wording(shown),
});
export const failed = (name: ResultText, values?: Values): AgentToolResult =>
  failedWith((say) => say(name, values));

export const declined = (): AgentToolResult => ({
  success: false,
  data: null,
  error: 'The user said no. Do not try it again unless the user asks for it.',
  displayText: shown('declined'),
});

/** `failure` names the text that stands before whatever is thrown on the way. */
export const answering =
  (failure: ResultText, execute: AgentTool['execute']): AgentTool['execute'] =>
  (input, askUser) =>
    execute(input, askUser).catch((error) => failedWith((say) => `${say(failure)}: ${messageOf(error)}`));

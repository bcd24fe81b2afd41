import type { Fields } from '../../../shared/looseJson.ts';
import { messageOf } from '../../../shared/messageOf.ts';

/** Both texts are English: on a failure the model reads `displayText`. */
export interface AgentToolResult {
  success: boolean;
  /** What the model receives on success. */
  data: unknown;
  displayText: string;
}

export interface ToolParameters {
  type: 'object';
  properties: Record<string, object>;
  required: string[];
  additionalProperties: false;
}

/** Something that the model may do while it writes a reply. */
export interface AgentTool {
  name: string;
  description: string;
  /** Its paragraph in the system prompt. */
  instruction: string;
  parameters: ToolParameters;
  /** The arguments are the model's, and may be anything. It answers its failures and never throws. */
  execute(input: Fields): Promise<AgentToolResult>;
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
export const failed = (displayText: string): AgentToolResult => ({ success: false, data: null, displayText });

/** `failure` opens the text of whatever is thrown on the way. */
export const answering =
  (failure: string, execute: AgentTool['execute']): AgentTool['execute'] =>
  (input) =>
    execute(input).catch((error) => failed(`${failure}: ${messageOf(error)}`));

export const counted = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`;

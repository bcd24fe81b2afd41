/*
 * Trims a selection before cutting it to 6000 characters, so outer blanks use up none of the
 * limit; blank text gives null.
 */
import type { AgentSelectionContext } from '../types.ts';

export const MAX_AGENT_SELECTION_CONTEXT_CHARACTERS = 6000;

export function normalizeAgentSelectionContext(
  context: Partial<AgentSelectionContext> | null | undefined,
): AgentSelectionContext | null {
  const text = context?.text?.trim();
  if (!text) return null;
  return {
    text: text.slice(0, MAX_AGENT_SELECTION_CONTEXT_CHARACTERS),
    sourceMessageId: context?.sourceMessageId ?? '',
  };
}

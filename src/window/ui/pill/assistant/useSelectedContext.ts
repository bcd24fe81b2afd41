import { type RefObject, useEffect, useState } from 'react';
import {
  type AgentSelectionContext,
  normalizeAgentSelectionContext,
} from '../../../../shared/reasoning/agentSelectionContext.ts';
import { getSelectionInside } from './answerSelection.ts';
import type { AssistantPanel } from './useAssistantPanel.ts';

/**
 * The piece of the answer that the next request is about. It outlasts the selection itself, which a click into the
 * field ends. `answerId` is that of an answer that is ready.
 */
export function useSelectedContext(
  answer: RefObject<HTMLElement | null>,
  answerId: string | undefined,
  { open, lifecycle }: AssistantPanel,
) {
  const [context, setContext] = useState<AgentSelectionContext | null>(null);
  if (context && !open) setContext(null);

  useEffect(() => {
    if (!open || !answerId) return;
    const take = () => {
      const text = getSelectionInside(answer.current);
      if (text) setContext(normalizeAgentSelectionContext({ text, sourceMessageId: answerId }));
    };
    document.addEventListener('selectionchange', take);
    return () => document.removeEventListener('selectionchange', take);
  }, [open, answerId, answer]);

  useEffect(() => {
    lifecycle.selection = context;
    return () => {
      lifecycle.selection = null;
    };
  }, [context, lifecycle]);

  function clear(): void {
    setContext(null);
    if (getSelectionInside(answer.current)) getSelection()?.removeAllRanges();
  }
  return { context, clear };
}

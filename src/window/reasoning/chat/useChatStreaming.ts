/*
 * Ties one ChatTurns to a React component. The turns are made once and read the current view
 * through a ref, while their activity flows back into state and so renders the component again.
 * They are closed on unmount.
 */
import { useEffect, useRef, useState } from 'react';
import { getAccountState } from '../../account/accountStore.ts';
import { bridge } from '../../bridge/index.ts';
import { logger } from '../../logger.ts';
import { getSettings, i18n } from '../../settings/index.ts';
import { reasoningService } from '../reasoning.ts';
import { type ChatActivity, ChatTurns, type ChatTurnsNeeds, type ChatView } from './chatTurns.ts';

export interface ChatStreaming extends ChatActivity {
  /** The line for the tool that is shown; empty without one. */
  toolStatus: string;
  sendToAI: ChatTurns['send'];
  /** Stops the answer in sight, and no other. */
  cancelStream(): void;
}

/**
 * The keys are tried in order: a tool without a status line of its own gets the general one with
 * its name filled in.
 */
const statusOf = (name: string): string =>
  name && i18n.t([`agentMode.tools.${name}Status`, 'agentMode.tools.using'], { name });

export const createChatTurns = (view: Pick<ChatTurnsNeeds, 'getView' | 'show'>): ChatTurns =>
  new ChatTurns({
    ...view,
    models: reasoningService,
    bridge,
    getSettings,
    getAccountState,
    translate: i18n.t,
    logger,
  });

export function useChatStreaming(view: ChatView): ChatStreaming {
  const latest = useRef(view);
  // Renewed at each render, so turns made at the first one never work with an outdated view.
  latest.current = view;
  const [activity, setActivity] = useState<ChatActivity>({ agentState: 'idle', activeToolName: '' });
  const [turns] = useState(() =>
    createChatTurns({
      getView: () => latest.current,
      // A change may carry only one field; the other keeps its value.
      show: (change) => setActivity((shown) => ({ ...shown, ...change })),
    }),
  );
  useEffect(() => () => turns.close(), [turns]);
  const shownId = view.getConversationId?.();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation is the reason to look
  useEffect(() => turns.follow(), [turns, shownId]);
  return {
    ...activity,
    toolStatus: statusOf(activity.activeToolName),
    sendToAI: turns.send,
    cancelStream: turns.cancel,
  };
}

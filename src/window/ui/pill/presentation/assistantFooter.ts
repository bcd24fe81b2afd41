/** The assistant panel's footer holds the pill or, once an answer is there, what can be done with it. */
export type AssistantFooterPhase =
  'pill' | 'pill-entering' | 'pill-exiting' | 'actions' | 'actions-entering' | 'actions-exiting';

export const ASSISTANT_FOOTER_TRANSITION_TIMING = {
  pillRetreatMs: 180,
  actionsRetreatMs: 220,
  pillEntranceMs: 180,
  actionsEntranceMs: 220,
} as const;

interface AssistantFooterTimeline {
  initialPhase: AssistantFooterPhase;
  handoffPhase: AssistantFooterPhase;
  settledPhase: AssistantFooterPhase;
  handoffAtMs: number;
  settledAtMs: number;
}

export function getAssistantFooterTransitionTimeline(
  responseReady: boolean,
  timing: {
    readonly [Beat in keyof typeof ASSISTANT_FOOTER_TRANSITION_TIMING]: number;
  } = ASSISTANT_FOOTER_TRANSITION_TIMING,
): AssistantFooterTimeline {
  if (responseReady) {
    return {
      initialPhase: 'pill-exiting',
      handoffPhase: 'actions-entering',
      settledPhase: 'actions',
      handoffAtMs: timing.pillRetreatMs,
      settledAtMs: timing.pillRetreatMs + timing.actionsEntranceMs,
    };
  }
  return {
    initialPhase: 'actions-exiting',
    handoffPhase: 'pill-entering',
    settledPhase: 'pill',
    handoffAtMs: timing.actionsRetreatMs,
    settledAtMs: timing.actionsRetreatMs + timing.pillEntranceMs,
  };
}

export function resolveAssistantFooterPresentation(phase: AssistantFooterPhase) {
  const pillVisible = phase.startsWith('pill');
  return { pillVisible, actionsMounted: !pillVisible, collapsePillToLogo: phase === 'pill-exiting' };
}

export function resolveAssistantResponseReady(facts: {
  responseContent: string | null | undefined;
  isBusy: boolean;
  isStreaming: boolean;
  voiceState: string;
  requestPending: boolean;
}): boolean {
  const { responseContent, isBusy, isStreaming, voiceState, requestPending } = facts;
  return Boolean(responseContent) && !isBusy && !isStreaming && voiceState === 'idle' && !requestPending;
}

/** A first command thinks in the floating pill; a follow-up thinks in the panel that is open already. */
export const resolveAssistantThinkingTransition = (panelOpen: boolean) => ({
  panelOpen,
  panelMounted: true,
  responseReady: false,
  thinking: true,
});

import type { CSSProperties } from 'react';
import type { HorizontalDirection } from '../../../../shared/windows/pillPosition.ts';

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

/** How one of the two comes out of the anchored side, or goes back into it; nothing while it rests. */
export function footerMotionOf(
  part: 'pill' | 'actions',
  phase: AssistantFooterPhase,
  side: HorizontalDirection,
): CSSProperties | undefined {
  const timing = ASSISTANT_FOOTER_TRANSITION_TIMING;
  const from = { transformOrigin: side, '--footer-shift': side === 'left' ? '-14px' : '14px' };
  const enter = `footer-enter ${timing[`${part}EntranceMs`]}ms cubic-bezier(0.16, 1, 0.3, 1)`;
  const retreat = `footer-retreat ${timing[`${part}RetreatMs`]}ms cubic-bezier(0.4, 0, 1, 1) forwards`;
  if (phase === `${part}-entering`) return { ...from, animation: enter };
  if (phase === `${part}-exiting`) return { ...from, animation: retreat, pointerEvents: 'none' };
  // The pill's layer takes a moment to fade, in which the pill must not come back
  return phase.startsWith(part) ? undefined : { opacity: 0 };
}

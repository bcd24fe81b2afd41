/*
 * Keeps the assistant panel's state in React and drives one `AssistantLifecycle` with it. The
 * lifecycle publishes each new state through `show`; the hook derives ownership, key and busy
 * flags from that state and reports them to the bridge in effects. Callers get the state spread
 * together with the footer's phase and the lifecycle itself.
 */
import { useEffect, useRef, useState } from 'react';
import { bridge } from '../../../bridge/index.ts';
import {
  type AssistantFooterPhase,
  getAssistantFooterTransitionTimeline,
} from '../presentation/assistantFooter.ts';
import { AssistantLifecycle, type AssistantLifecycleNeeds, CLOSED_ASSISTANT } from './assistantLifecycle.ts';

export type AssistantPanel = ReturnType<typeof useAssistantPanel>;

/** The pill gives the footer to the answer's buttons when that is ready, and takes it back for the next question. */
function useFooterPhase(open: boolean, responseReady: boolean): AssistantFooterPhase {
  const [phase, setPhase] = useState<AssistantFooterPhase>('pill');
  // A ref, so that the effect can tell a change of readiness from a run in which only `open`
  // changed, without causing another render.
  const wasReady = useRef(false);
  useEffect(() => {
    const isReady = open && responseReady;
    const hasChanged = isReady !== wasReady.current;
    wasReady.current = isReady;
    // A close drops straight to 'pill' without the transition. Opening onto an answer that is
    // already ready counts as a change, so it plays the transition.
    if (!open || !hasChanged) return setPhase('pill');
    const timeline = getAssistantFooterTransitionTimeline(isReady);
    setPhase(timeline.initialPhase);
    const timers = [
      setTimeout(setPhase, timeline.handoffAtMs, timeline.handoffPhase),
      setTimeout(setPhase, timeline.settledAtMs, timeline.settledPhase),
    ];
    return () => timers.forEach(clearTimeout);
  }, [open, responseReady]);
  return phase;
}

/** The needs are read once. */
export function useAssistantPanel(needs: Omit<AssistantLifecycleNeeds, 'show'>, showsError: boolean) {
  const [state, show] = useState(CLOSED_ASSISTANT);
  // The initializer runs on the first render only, so this object stays the same and can stand in
  // effect dependencies.
  const [lifecycle] = useState(() => new AssistantLifecycle({ ...needs, show }));

  useEffect(() => {
    if (!showsError) lifecycle.errorHasGone();
  }, [showsError, lifecycle]);

  // The service hears of a close at once: until then it refuses to hide the pill
  const ownsWindow = (state.open && !state.closing) || state.isBehindError;
  // A closing panel counts as idle even while a command is still pending.
  const isBusy = !state.closing && (state.thinking || state.busy || state.pendingCommand !== null);
  const takesKeys = ownsWindow && !state.leavesKeys;
  const answers = ownsWindow && state.answers;
  useEffect(
    () => void bridge.setAssistantPanelOpen(ownsWindow, takesKeys, answers),
    [ownsWindow, takesKeys, answers],
  );
  useEffect(() => void bridge.setAssistantPanelBusy(isBusy), [isBusy]);

  return {
    ...state,
    thinksUnseen: isBusy && !state.open,
    footerPhase: useFooterPhase(state.open, state.responseReady),
    lifecycle,
  };
}

import { useEffect, useRef, useState } from 'react';
import { useAccountLoaded, useAccountState } from '../account/accountStore.ts';
import {
  forgetOnboardingSession,
  loadOnboardingSession,
  type OnboardingResumeState,
  type OnboardingSession,
  storeOnboardingSession,
} from './session.ts';
import {
  buildOnboardingSteps,
  nearestOnboardingStep,
  nextOnboardingStep,
  type OnboardingStepId,
} from './steps.ts';

type Change = Partial<OnboardingSession>;

export type OnboardingProgress = ReturnType<typeof useOnboardingSession>;

/** Where the user stands in the first run, and the ways to move. Every change is stored. */
export function useOnboardingSession() {
  const [session, setSession] = useState(loadOnboardingSession);
  const isCleared = useRef(false);
  const { available } = useAccountState();
  // A run that is resumed on the cloud's step must not lose it before the service has answered.
  const cloudAvailable = !useAccountLoaded() || available;
  const steps = buildOnboardingSteps({ ...session, cloudAvailable });
  const step = nearestOnboardingStep(session.currentStepId, steps);
  if (step !== session.currentStepId) setSession({ ...session, currentStepId: step });

  useEffect(() => {
    if (!isCleared.current) storeOnboardingSession(session);
  }, [session]);

  return {
    session,
    steps,
    step,
    cloudAvailable,
    change: (change: Change) => setSession((now) => ({ ...now, ...change })),
    remember: (change: Partial<OnboardingResumeState>) =>
      setSession((now) => ({ ...now, resume: { ...now.resume, ...change } })),

    /** The change may decide which step comes next. Does nothing once the user has left this step in another way. */
    goOn: (change: Change = {}) =>
      setSession((now) => {
        const changed = { ...now, ...change };
        const next = nextOnboardingStep(step, buildOnboardingSteps({ ...changed, cloudAvailable }));
        if (!next || now.currentStepId !== step) return now;
        return { ...changed, currentStepId: next, history: [...now.history, step] };
      }),

    goBack: () =>
      setSession((now) => ({
        ...now,
        currentStepId: now.history.at(-1) ?? now.currentStepId,
        history: now.history.slice(0, -1),
      })),

    /** To a step that the user has seen before. */
    returnTo: (step: OnboardingStepId) =>
      setSession((now) => ({
        ...now,
        currentStepId: step,
        history: now.history.slice(0, Math.max(now.history.indexOf(step), 0)),
      })),

    /** For good: no later change is stored. */
    clear(): void {
      isCleared.current = true;
      forgetOnboardingSession();
    },
  };
}

import { create } from 'zustand';
import type { FailureText } from '../../shared/reasoning/replyErrors.ts';

/** A dictation was delivered as it was spoken because its clean-up failed. Of several, the latest is told. */
export const cleanupFailureStore = create<{ untold: FailureText | null }>(() => ({ untold: null }));

export const recordCleanupFailure = (failure: FailureText): void =>
  cleanupFailureStore.setState({ untold: failure });

export function takeCleanupFailure(): FailureText | null {
  const { untold } = cleanupFailureStore.getState();
  if (untold) cleanupFailureStore.setState({ untold: null });
  return untold;
}

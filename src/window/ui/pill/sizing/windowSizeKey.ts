import type { PillSizeKey } from '../../../../shared/windows/windowSizes.ts';

/** A window grows to a higher rank at once, and shrinks to a lower one only when the state lasts. */
export const SIZE_RANK: Readonly<Record<PillSizeKey, number>> = {
  BASE: 0,
  RECORDING: 1,
  DICTATION_ERROR: 2,
  DICTATION_ERROR_WITH_TRANSCRIPT: 3,
  WITH_MENU: 4,
  WITH_TOAST: 5,
  EXPANDED: 6,
  ASSISTANT: 7,
};

export interface WindowSizeFacts {
  panelOpen: boolean;
  menuOpen: boolean;
  toastCount: number;
  compactPill: boolean;
  dictationErrorActionCount?: number;
}

export function resolveMainWindowSizeKey(facts: WindowSizeFacts): PillSizeKey {
  const { panelOpen, menuOpen, toastCount, compactPill, dictationErrorActionCount = 0 } = facts;
  if (panelOpen) return 'ASSISTANT';
  if (dictationErrorActionCount > 1) return 'DICTATION_ERROR_WITH_TRANSCRIPT';
  if (dictationErrorActionCount === 1) return 'DICTATION_ERROR';
  if (menuOpen) return toastCount > 0 || compactPill ? 'EXPANDED' : 'WITH_MENU';
  if (toastCount > 0) return 'WITH_TOAST';
  return compactPill ? 'RECORDING' : 'BASE';
}

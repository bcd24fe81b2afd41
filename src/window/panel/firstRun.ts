import { bridge } from '../bridge/index.ts';
import { readFlag, writePreference } from '../preferences.ts';

const COMPLETED = 'onboardingCompleted';

export const isFirstRunCompleted = (): boolean => readFlag(COMPLETED);

export const markFirstRunCompleted = (): void => writePreference(COMPLETED, true);

/** The service keeps the hotkeys and the pill away until a page says that the first run is over. */
export function reportFirstRun(isCompleted: boolean): void {
  void bridge.setOnboardingActive(!isCompleted);
  if (isCompleted) bridge.markMacAccessibilityFeaturesReady();
}

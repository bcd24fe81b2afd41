import { CHAT_SCENES } from './chatScenes.ts';
import { LABEL_SCENES } from './labelScenes.ts';
import { MEETING_SCENES } from './meetingScenes.ts';
import { ONBOARDING_SCENES } from './onboardingScenes.ts';
import { PANEL_SCENES } from './panelScenes.ts';
import type { Scene } from './scene.ts';
import { SETTINGS_SCENES } from './settingsScenes.ts';

/** Every view has its scenes here. */
export const SCENES: readonly Scene[] = [
  ...PANEL_SCENES,
  ...CHAT_SCENES,
  ...MEETING_SCENES,
  ...LABEL_SCENES,
  ...SETTINGS_SCENES,
  ...ONBOARDING_SCENES,
];

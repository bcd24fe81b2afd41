import { CHAT_SCENES } from './chatScenes.ts';
import { HOME_SCENES } from './homeScenes.ts';
import { INSIGHTS_SCENES } from './insightsScenes.ts';
import { LABEL_SCENES } from './labelScenes.ts';
import { MEETING_SCENES } from './meetingScenes.ts';
import { ONBOARDING_SCENES } from './onboardingScenes.ts';
import { PANEL_SCENES } from './panelScenes.ts';
import type { Scene } from './scene.ts';
import { SETTINGS_SCENES } from './settingsScenes.ts';
import { UPLOAD_SCENES } from './uploadScenes.ts';
import { VIEW_SCENES } from './viewScenes.ts';

/** Every view has its scenes here. */
export const SCENES: readonly Scene[] = [
  ...HOME_SCENES,
  ...INSIGHTS_SCENES,
  ...PANEL_SCENES,
  ...CHAT_SCENES,
  ...MEETING_SCENES,
  ...LABEL_SCENES,
  ...SETTINGS_SCENES,
  ...UPLOAD_SCENES,
  ...VIEW_SCENES,
  ...ONBOARDING_SCENES,
];

import { PANEL_SCENES } from './panelScenes.ts';
import type { Scene } from './scene.ts';

/** Every view has its scenes here. */
export const SCENES: readonly Scene[] = [...PANEL_SCENES];

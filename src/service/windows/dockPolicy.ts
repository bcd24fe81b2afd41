import type { Platform } from '../../shared/platform.ts';

/** The macOS Dock shows the application only while its control panel is open. Null where there is no Dock. */
export const resolveDockVisibility = (platform: Platform, controlPanelVisible: boolean): boolean | null =>
  platform === 'darwin' ? controlPanelVisible : null;

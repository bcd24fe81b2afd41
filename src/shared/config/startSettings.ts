import type { ActivationMode } from '../hotkeys/hotkeyClasses.ts';
import type { PillStartPosition } from '../windows/pillPosition.ts';

interface StartSettings {
  activationMode: ActivationMode;
  floatingIconAutoHide: boolean;
  startMinimized: boolean;
  panelStartPosition: PillStartPosition;
}

/** What the service goes by before any window can tell it the user's choice. Both begin with these. */
export const START_SETTINGS: StartSettings = {
  activationMode: 'tap',
  floatingIconAutoHide: false,
  startMinimized: false,
  panelStartPosition: 'bottom-right',
};

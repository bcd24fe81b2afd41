import { OPEN_VOICES } from '../../settings/settingsNavigation.ts';

/** The control panel then shows the Voices screen, and closes the settings. */
export const openVoices = (): void => void dispatchEvent(new Event(OPEN_VOICES));

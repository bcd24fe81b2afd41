import { localKeyName as nameKey } from '../../shared/hotkeys/keyNames.ts';
import { bridge } from '../bridge/index.ts';
import { i18n } from '../settings/i18n.ts';

export const localKeyName = (name: string): string => nameKey(name, i18n.t);

/** The key that is held for the shortcuts of a window, as its cap shows it. */
export const commandKeyCap = (): string => (bridge.getPlatform() === 'darwin' ? '⌘' : localKeyName('Ctrl'));

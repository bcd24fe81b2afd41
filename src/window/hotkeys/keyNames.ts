import { bridge } from '../bridge/index.ts';
import { i18n } from '../settings/i18n.ts';

/** What the user's language calls a key. Letters, digits and the like keep their names. */
export function localKeyName(name: string): string {
  const [, side, key] = /^(Left|Right) (.+)$/.exec(name) ?? [];
  if (key) return i18n.t(`keyNames.onThe${side}`, { key: localKeyName(key) });
  const [, button, number] = /^Mouse (Button )?(\d)$/.exec(name) ?? [];
  if (number) return i18n.t(button ? 'keyNames.mouseButton' : 'keyNames.mouse', { number });
  const path = `keyNames.keys.${name.replace(/\W/g, '')}`;
  return /^\w{2}/.test(name) && i18n.exists(path) ? i18n.t(path) : name;
}

/** The key that is held for the shortcuts of a window, as its cap shows it. */
export const commandKeyCap = (): string => (bridge.getPlatform() === 'darwin' ? '⌘' : localKeyName('Ctrl'));

import { APPLICATION_ID } from '../../../shared/brand.ts';
import type { DesktopTools } from '../desktop/desktopTools.ts';
import type { ShortcutName } from './gnomeShortcutsPortal.ts';

const SCHEMA = 'org.gnome.settings-daemon.global-shortcuts.application';
const PLACE = `/org/gnome/settings-daemon/global-shortcuts/${APPLICATION_ID}/`;

/**
 * What the user has agreed to, in whichever run. In GNOME's question and in its settings he can take the keys of one away.
 * Null where GNOME has no such settings.
 */
export async function readAgreedShortcuts(run: DesktopTools): Promise<ShortcutName[] | null> {
  const text = await run('gsettings', 'get', `${SCHEMA}:${PLACE}`, 'shortcuts').catch(() => null);
  if (text === null) return null;
  const withKeys = text.matchAll(/\('([a-zA-Z]+-[^']+)', \{'shortcuts': <\['/g);
  return [...withKeys].map(([, name]) => name as ShortcutName);
}

import { APPLICATION_ID } from '../../../shared/brand.ts';
import type { DesktopTools } from '../desktop/desktopTools.ts';
import type { ShortcutName } from './gnomeShortcutsPortal.ts';

const SCHEMA = 'org.gnome.settings-daemon.global-shortcuts.application';
const PLACE = `/org/gnome/settings-daemon/global-shortcuts/${APPLICATION_ID}/`;

/** What the user has agreed to, in whichever run, and has not taken back in GNOME's settings. */
export async function readAgreedShortcuts(run: DesktopTools): Promise<ShortcutName[]> {
  // Older versions know no such settings
  const text = await run('gsettings', 'get', `${SCHEMA}:${PLACE}`, 'shortcuts').catch(() => '');
  return [...text.matchAll(/\('([a-zA-Z]+-[^']+)', \{/g)].map(([, name]) => name as ShortcutName);
}

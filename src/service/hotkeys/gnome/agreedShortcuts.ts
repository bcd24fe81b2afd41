import { withRetry } from '../../../shared/async/withRetry.ts';
import { APPLICATION_ID } from '../../../shared/brand.ts';
import type { DesktopTools } from '../desktop/desktopTools.ts';
import { readGnomeFormat } from './gnomeAccelerator.ts';
import type { ShortcutName } from './gnomeShortcutsPortal.ts';

const SCHEMA = 'org.gnome.settings-daemon.global-shortcuts.application';
const PLACE = `/org/gnome/settings-daemon/global-shortcuts/${APPLICATION_ID}/`;

/** The hotkey that stands behind each name. Null: GNOME has keys for it that hotkeys cannot name. */
export type AgreedShortcuts = ReadonlyMap<ShortcutName, string | null>;

const mayAnswerLater = (failure: unknown) => !/No such schema|ENOENT/.test(String(failure));

/**
 * What the user has agreed to, in whichever run. In GNOME's question and in its settings he can give a shortcut other
 * keys, or take them away. Null where GNOME has no such settings.
 */
export async function readAgreedShortcuts(
  run: DesktopTools,
  justAgreed: readonly ShortcutName[] = [],
): Promise<AgreedShortcuts | null> {
  const read = async () => {
    const written = await run('gsettings', 'get', `${SCHEMA}:${PLACE}`, 'shortcuts');
    // GNOME tells what he has answered before that is on the disk
    if (justAgreed.every((name) => written.includes(`'${name}'`))) return written;
    throw new Error('What the user has agreed to is not written yet');
  };
  // Whoever gives up here takes an agreement for none
  const text = await withRetry(read, { initialDelay: 500, shouldRetry: mayAnswerLater }).catch(() => null);
  if (text === null) return null;
  const withKeys = text.matchAll(/\('([a-zA-Z]+-[^']+)', \{[^}]*?'shortcuts': <\['([^']+)'/g);
  return new Map([...withKeys].map(([, name, keys = '']) => [name as ShortcutName, readGnomeFormat(keys)]));
}

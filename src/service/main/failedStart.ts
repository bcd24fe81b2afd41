import { fieldsOf } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { DesktopDialogs } from '../../shell/freedesktop/dialogs.ts';
import { translate } from '../core/i18nMain.ts';

/** What the user can do about it; null for what only a developer understands. */
function remedyFor(error: unknown): string | null {
  const { code, path, version, messageKey } = fieldsOf(error);
  if (messageKey) return messageOf(error);
  if (code === 'ENOSPC') return translate('startup.reasons.diskFull');
  if (code === 'EROFS' || code === 'EACCES')
    return `${translate('startup.reasons.folderReadOnly')}\n${path ?? ''}`;
  if (code === 'NO_DESKTOP') return translate('startup.reasons.noDesktop');
  if (code === 'NO_SANDBOX') return translate('startup.reasons.noSandbox');
  return code === 'NO_BROWSER' ? translate('startup.reasons.noBrowser', { version: String(version) }) : null;
}

/** What a browser prints while it fails is for the terminal. */
const faultOf = (error: unknown): string =>
  fieldsOf(error).code === 'BROWSER_KEEPS_ENDING'
    ? translate('startup.reasons.browserKeepsEnding')
    : messageOf(error).replace(/\n.*/s, '');

/** Tells the user why nothing opens, also where no browser runs. Without a desktop there is only the terminal. */
export async function reportFailedStart(error: unknown): Promise<void> {
  const remedy = remedyFor(error);
  const message = remedy
    ? translate('startup.error.withRemedy', { error: remedy })
    : translate('startup.error.message', { error: faultOf(error) });
  console.error('Failed to start app:', error);
  console.error(`\n${message}`); // last, below all that only a developer reads
  const dialogs = new DesktopDialogs(console.error);
  await dialogs.message({ kind: 'error', title: translate('startup.error.title'), message });
}

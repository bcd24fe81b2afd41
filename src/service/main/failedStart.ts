import { fieldsOf } from '../../shared/looseJson.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { DesktopDialogs } from '../../shell/freedesktop/dialogs.ts';
import { translate } from '../core/i18nMain.ts';

function reasonOf(error: unknown): string {
  const { code, path } = fieldsOf(error);
  if (code === 'ENOSPC') return translate('startup.reasons.diskFull');
  if (code === 'BROWSER_KEEPS_ENDING') return translate('startup.reasons.browserKeepsEnding');
  return code === 'NO_BROWSER'
    ? translate('startup.reasons.noBrowser', { path: String(path) })
    : messageOf(error);
}

/** Tells the user why nothing opens, also where no browser runs. Without a desktop there is only the terminal. */
export async function reportFailedStart(error: unknown): Promise<void> {
  const message = translate('startup.error.message', { error: reasonOf(error) });
  console.error('Failed to start app:', error);
  console.error(`\n${message}`); // last, below all that only a developer reads
  const dialogs = new DesktopDialogs(console.error);
  await dialogs.message({ kind: 'error', title: translate('startup.error.title'), message });
}

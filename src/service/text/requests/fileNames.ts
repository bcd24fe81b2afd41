import { type PasteTarget, signatureOf } from '../target/pasteTarget.ts';
import { processName } from '../target/processName.ts';

/** All that anybody writes in these are names of files, and parts of them to look for. */
const FILE_MANAGERS = /nautilus|nemo|thunar|caja|pcmanfm|dolphin|explorer\.exe/;

export async function takesFileName(target: PasteTarget | null): Promise<boolean> {
  if (!target || target.kind === 'mac-pid') return false;
  if ('isFileDialog' in target) return true;
  return FILE_MANAGERS.test(target.kind === 'atspi-pid' ? await processName(target.id) : signatureOf(target));
}

/** A sentence's end is none of a name. Three dots are meant. */
export const withoutStop = (text: string): string => text.trimEnd().replace(/(?<!\.)[.。]$/, '');

import type { DesktopClipboard } from '../clipboard/desktopClipboard.ts';
import { type PasteTarget, signatureOf } from '../target/pasteTarget.ts';

/** Parts of the names of editors that copy the whole line when nothing is selected. */
const LINE_COPY_EDITOR_SIGNATURES = [
  ...[
    'code',
    'codium',
    'kate',
    'kwrite',
    'kdevelop',
    'cursor',
    'windsurf',
    'notepad++',
    'sublime',
    'jetbrains',
    'idea64',
    'intellij',
    'pycharm',
  ],
  ...[
    'webstorm',
    'phpstorm',
    'rider64',
    'rider',
    'android studio',
    'clion',
    'goland',
    'rubymine',
    'datagrip',
  ],
  ...['dataspell', 'studio64', 'devenv'],
];

/** Whether a copied text is just the line that the caret stands in. Where the program tells what is marked, nobody guesses. */
export async function isLineCopy(
  clipboard: Pick<DesktopClipboard, 'readMarkedIn'>,
  text: string,
  target: PasteTarget,
  expected: PasteTarget,
): Promise<boolean> {
  if (!/^[^\n]*\n$/.test(text)) return false;
  const marked = await clipboard.readMarkedIn(target);
  if (marked !== null) return marked.trimEnd() !== text.trimEnd();
  const names = `${signatureOf(target)} ${signatureOf(expected)}`;
  return LINE_COPY_EDITOR_SIGNATURES.some((part) => names.includes(part));
}

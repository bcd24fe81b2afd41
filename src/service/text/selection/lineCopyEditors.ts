import { type PasteTarget, signatureOf } from '../target/pasteTarget.ts';

/** Parts of the names of editors that copy the whole line when nothing is selected. */
const LINE_COPY_EDITOR_SIGNATURES = [
  ...[
    'code',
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

/** Whether a copied text may just be the line that the caret stands in. */
export function isLineCopy(text: string, ...targets: PasteTarget[]): boolean {
  const names = targets.map(signatureOf).join(' ');
  return /^[^\n]*\n$/.test(text) && LINE_COPY_EDITOR_SIGNATURES.some((part) => names.includes(part));
}

import type { ClipboardContent } from '../../../shell/index.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

/** Nobody waits for a paste while the application ends, and a clipboard cut short is lost. */
const HAND_OVER_MS = 2000;

/** Has another program serve a text or a picture to X11. It stays in the background until the user copies something. */
export async function keepAfterEnd(
  programs: Pick<OutsidePrograms, 'run' | 'commandExists'>,
  { text, image, imageType = 'image/png' }: ClipboardContent,
): Promise<void> {
  const keepers = text
    ? [
        ['xclip', '-selection', 'clipboard'],
        ['xsel', '--clipboard', '--input'],
      ]
    : [['xclip', '-selection', 'clipboard', '-t', imageType]];
  const input = text || image;
  for (const [program = '', ...args] of input ? keepers : []) {
    if (!programs.commandExists(program)) continue;
    // The part that stays would hold its output open
    const options = { input: input as string | Uint8Array, timeoutMs: HAND_OVER_MS, readsOutput: false };
    if ((await programs.run(program, args, options)).code === 0) return;
  }
}

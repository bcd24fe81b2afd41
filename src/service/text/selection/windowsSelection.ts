import type { PasteTarget, WindowsTarget } from '../target/pasteTarget.ts';
import { copySelection } from './copySelection.ts';
import type { SelectionNeeds } from './selectionNeeds.ts';
import { type ReadOptions, type SelectionRead, unavailable } from './selectionRead.ts';

const COPY_MS = 1200;
const unknownWindow = { windowClass: null, exeName: null, isTerminal: false } as const;

export async function readWindowsSelection(
  needs: SelectionNeeds,
  expected: PasteTarget | null,
  options: ReadOptions,
): Promise<SelectionRead> {
  const { programs } = needs;
  const helper = programs.helper('windows-fast-paste.exe');
  if (helper === null) return unavailable('copy_helper_unavailable');
  /** The helper only names the window; what it is was found at the press. */
  const copy = async (): Promise<WindowsTarget | null> => {
    const { code, stdout } = await programs.run(helper, ['--copy'], { timeoutMs: COPY_MS });
    const id = /COPY_OK\s+(\S+)/.exec(stdout)?.[1];
    if (code !== 0 || id === undefined) return null;
    return { ...unknownWindow, ...(expected?.kind === 'win-hwnd' && expected), kind: 'win-hwnd', id };
  };
  return copySelection(needs, copy, expected, options);
}

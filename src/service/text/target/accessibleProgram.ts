import type { OutsidePrograms } from '../outsidePrograms.ts';
import { readFileDialog } from './activeWindow.ts';

/** The helper gives a busy program up sooner. Who is looked for in vain is taken for another program. */
const LIMIT_MS = 4000;

type Helpers = Pick<OutsidePrograms, 'run' | 'helper'>;

/** The process that the accessibility bus names as the one in front. Not every program is on it. */
export const findAccessibleProgram = async (programs: Helpers): Promise<string | null> =>
  (await askAccessibleProgram(programs)).inFront;

/** Where none is named, one that hangs may be in front: it does not answer. */
export async function askAccessibleProgram(
  programs: Helpers,
): Promise<{ inFront: string | null; silent: string | null; isFileDialog?: true }> {
  const helper = programs.helper('linux-fast-paste');
  const { code, stdout } =
    helper === null
      ? { code: null, stdout: '' }
      : await programs.run(helper, ['--atspi-target'], { timeoutMs: LIMIT_MS });
  const [, kind, process = null] = (code === 0 && /^(TARGET|SILENT)\s+ATSPI\s+(\d+)$/m.exec(stdout)) || [];
  return {
    inFront: kind === 'TARGET' ? process : null,
    silent: kind === 'SILENT' ? process : null,
    ...readFileDialog(stdout),
  };
}

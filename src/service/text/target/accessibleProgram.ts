import type { OutsidePrograms } from '../outsidePrograms.ts';

/** The helper gives a busy program up sooner. Who is looked for in vain is taken for another program. */
const LIMIT_MS = 4000;

/** The process that the accessibility bus names as the one in front. Not every program is on it. */
export async function findAccessibleProgram(
  programs: Pick<OutsidePrograms, 'run' | 'helper'>,
): Promise<string | null> {
  const helper = programs.helper('linux-fast-paste');
  if (helper === null) return null;
  const { code, stdout } = await programs.run(helper, ['--atspi-target'], { timeoutMs: LIMIT_MS });
  return (code === 0 && /^TARGET\s+ATSPI\s+(\d+)$/m.exec(stdout)?.[1]) || null;
}

import type { OutsidePrograms } from '../outsidePrograms.ts';

/** The process that the accessibility bus names as the one in front. Not every program is on it. */
export async function findAccessibleProgram(
  programs: Pick<OutsidePrograms, 'run' | 'helper'>,
  timeoutMs: number,
): Promise<string | null> {
  const helper = programs.helper('linux-fast-paste');
  if (helper === null) return null;
  const { code, stdout } = await programs.run(helper, ['--atspi-target'], { timeoutMs });
  return (code === 0 && /^TARGET\s+ATSPI\s+(\d+)$/m.exec(stdout)?.[1]) || null;
}

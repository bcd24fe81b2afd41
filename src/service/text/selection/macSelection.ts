import { takesQuestion } from '../clipboard/takesText.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import { copySelection } from './copySelection.ts';
import { isTerminalProcess, probePlace } from './editablePlace.ts';
import type { SelectionNeeds } from './selectionNeeds.ts';
import { type ReadOptions, type SelectionRead, unavailable } from './selectionRead.ts';

const COPY_MS = 1200;

export async function readMacSelection(
  needs: SelectionNeeds,
  expected: PasteTarget | null,
  options: ReadOptions,
): Promise<SelectionRead> {
  const { activate = false, probeEditable = false } = options;
  const { monitor, programs } = needs;
  const pid = expected?.kind === 'mac-pid' ? expected.pid : monitor.lastTargetPid;
  if (pid === null) return unavailable('target_unavailable');
  const frontmost = await monitor.readFrontmostPid();
  if (frontmost !== null && frontmost !== pid) return { status: 'target_changed' };
  if (activate && !(await monitor.activatePid(pid))) return unavailable('activation_failed');

  const target: PasteTarget = { kind: 'mac-pid', pid };
  const found = await monitor.getSelectedText(pid);
  if (found.state === 'selected') {
    const read: SelectionRead = { status: 'selected', text: found.text, target };
    return probeEditable ? probePlace(needs, read) : read;
  }
  if (found.state === 'none') {
    const isCaret = probeEditable && found.editable && !(await isTerminalProcess(programs, String(pid)));
    return { status: isCaret && !(await takesQuestion(needs.ownWindows())) ? 'editable' : 'none', target };
  }
  const read = await readByCopy(needs, expected ?? target, options);
  return probeEditable ? probePlace(needs, read) : read;
}

/** For programs that show none of their parts. */
async function readByCopy(
  needs: SelectionNeeds,
  expected: PasteTarget,
  options: ReadOptions,
): Promise<SelectionRead> {
  const { programs } = needs;
  const helper = programs.helper('macos-fast-paste');
  if (helper === null) return unavailable('accessibility_unavailable');
  const copy = async (): Promise<PasteTarget | null> => {
    const { code, stdout } = await programs.run(helper, ['--copy'], { timeoutMs: COPY_MS });
    const [, pid, appName = ''] = /COPY_OK\s+(\d+)(.*)/.exec(stdout) ?? [];
    return code === 0 && pid ? { kind: 'mac-pid', pid: Number(pid), appName: appName.trim() || null } : null;
  };
  const read = await copySelection(needs, copy, expected, options);
  if (read.status === 'unavailable') return unavailable('accessibility_unavailable');
  return read;
}

import { isTerminalSignature } from '../paste/terminalSignature.ts';
import type { PasteTarget } from '../target/pasteTarget.ts';
import { copySelection } from './copySelection.ts';
import { isTerminalProcess, markEditableCaret } from './editableCaret.ts';
import type { SelectionNeeds } from './selectionNeeds.ts';
import { type ReadOptions, type SelectionRead, unavailable } from './selectionRead.ts';

const COPY_MS = 1200;

export async function readMacSelection(
  needs: SelectionNeeds,
  expected: PasteTarget | null,
  { activate = false, probeEditable = false }: ReadOptions,
): Promise<SelectionRead> {
  const { monitor, programs } = needs;
  const pid = expected?.kind === 'mac-pid' ? expected.pid : monitor.lastTargetPid;
  if (pid === null) return unavailable('target_unavailable');
  const frontmost = await monitor.readFrontmostPid();
  if (frontmost !== null && frontmost !== pid) return { status: 'target_changed' };
  if (activate && !(await monitor.activatePid(pid))) return unavailable('activation_failed');

  const target: PasteTarget = { kind: 'mac-pid', pid };
  const found = await monitor.getSelectedText(pid);
  if (found.state === 'selected') return { status: 'selected', text: found.text, target };
  if (found.state === 'none') {
    const isCaret = probeEditable && found.editable && !(await isTerminalProcess(programs, String(pid)));
    return { status: isCaret ? 'editable' : 'none', target };
  }
  const read = await readByCopy(needs, expected ?? target);
  return probeEditable ? markEditableCaret(needs, read) : read;
}

/** For programs that show none of their parts. */
async function readByCopy(
  { programs, clipboard }: SelectionNeeds,
  expected: PasteTarget,
): Promise<SelectionRead> {
  const helper = programs.helper('macos-fast-paste');
  if (helper === null) return unavailable('accessibility_unavailable');
  const copy = async (): Promise<PasteTarget | null> => {
    const { code, stdout } = await programs.run(helper, ['--copy'], { timeoutMs: COPY_MS });
    const [, pid, appName = ''] = /COPY_OK\s+(\d+)(.*)/.exec(stdout) ?? [];
    return code === 0 && pid ? { kind: 'mac-pid', pid: Number(pid), appName: appName.trim() || null } : null;
  };
  const read = await copySelection(clipboard, copy, expected);
  if (read.status === 'unavailable') return unavailable('accessibility_unavailable');
  // What is pasted into a shell runs as a command at each line break
  if (read.status === 'selected' && 'appName' in read.target && isTerminalSignature(read.target.appName)) {
    return { status: 'none', target: read.target };
  }
  return read;
}

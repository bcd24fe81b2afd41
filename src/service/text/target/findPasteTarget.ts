import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import { findActiveWindow } from './activeWindow.ts';
import { detectKdeWindowClass, findHyprlandWindow } from './compositorWindow.ts';
import type { PasteTarget, WindowsTarget } from './pasteTarget.ts';

export interface FindTargetNeeds {
  platform: Platform;
  session(): LinuxSessionInfo;
  programs: OutsidePrograms;
  logger: Logger;
}

const LIMIT_MS = { windows: 700, tool: 500, accessibility: 2000 } as const;

/** The window that has the focus now. Null where the system does not tell, and on macOS, which goes by processes. */
export async function findPasteTarget(needs: FindTargetNeeds): Promise<PasteTarget | null> {
  if (needs.platform === 'win32') return findWindowsTarget(needs);
  return needs.platform === 'linux' ? findLinuxTarget(needs) : null;
}

async function findWindowsTarget({ programs }: FindTargetNeeds): Promise<WindowsTarget | null> {
  const helper = programs.helper('windows-fast-paste.exe');
  if (helper === null) return null;
  const { code, stdout } = await programs.run(helper, ['--detect-only'], { timeoutMs: LIMIT_MS.windows });
  const id = /TARGET\s+(\S+)/.exec(stdout)?.[1];
  if (code !== 0 || id === undefined) return null;
  const value = (name: string) => new RegExp(`^${name} (.*)$`, 'm').exec(stdout)?.[1]?.trim() || null;
  return {
    kind: 'win-hwnd',
    id,
    windowClass: value('WINDOW_CLASS'),
    exeName: value('EXE_NAME'),
    isTerminal: /^IS_TERMINAL true\r?$/m.test(stdout),
  };
}

async function findLinuxTarget(needs: FindTargetNeeds): Promise<PasteTarget | null> {
  const { isWayland, xwaylandAvailable } = needs.session();
  // On Wayland the display server of X11 programs may name a window that lost the focus long ago
  if (isWayland) {
    const focused = await askAccessibilityBus(needs);
    if (focused) return focused;
  }
  if (!isWayland || xwaylandAvailable) {
    const { id, windowClass } = await findActiveWindow(needs.programs);
    if (id !== null) return { kind: 'x11-window', id, windowClass };
  }
  return (await findKdeTarget(needs)) ?? (await findHyprlandTarget(needs)) ?? askAccessibilityBus(needs);
}

async function askAccessibilityBus({ programs }: FindTargetNeeds): Promise<PasteTarget | null> {
  const helper = programs.helper('linux-fast-paste');
  if (helper === null) return null;
  const options = { timeoutMs: LIMIT_MS.accessibility };
  const { code, stdout } = await programs.run(helper, ['--atspi-target'], options);
  const id = code === 0 ? /^TARGET\s+ATSPI\s+(\d+)$/m.exec(stdout)?.[1] : undefined;
  return id === undefined ? null : { kind: 'atspi-pid', id };
}

async function findKdeTarget(needs: FindTargetNeeds): Promise<PasteTarget | null> {
  const { programs } = needs;
  if (!programs.commandExists('kdotool')) return null;
  const { code, stdout } = await programs.run('kdotool', ['getactivewindow'], { timeoutMs: LIMIT_MS.tool });
  const id = stdout.trim();
  if (code !== 0 || !id) return null;
  return { kind: 'kde-window', id, windowClass: await detectKdeWindowClass(needs) };
}

async function findHyprlandTarget(needs: FindTargetNeeds): Promise<PasteTarget | null> {
  const { address, windowClass } = await findHyprlandWindow(needs);
  return address === null ? null : { kind: 'hyprland-window', id: address, windowClass };
}

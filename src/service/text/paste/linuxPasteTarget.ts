import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../../shared/attempt.ts';
import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';
import { type ActiveWindow, findActiveWindow, unknownWindow } from '../target/activeWindow.ts';
import {
  type CompositorNeeds,
  detectKdeWindowClass,
  findHyprlandWindow,
} from '../target/compositorWindow.ts';
import { isTerminalSignature } from './terminalSignature.ts';

/** `insert` is Shift+Insert, `terminal` Ctrl+Shift+V, `plain` Ctrl+V. */
export type PasteChord = 'insert' | 'terminal' | 'plain';

/** What is known of the program in front. */
export interface TargetFacts {
  isWayland: boolean;
  windowClass: string | null;
  /** The name of its process. */
  program: string | null;
  /** A web page in a shell of its own, as code editors are: it may well hold a terminal. */
  isWebShell: boolean;
}

export interface LinuxPasteClassification {
  /** The X11 window in decimal. */
  targetWindowId: string | null;
  detectedWindowClass: string | null;
  chord: PasteChord;
  isTerminalTarget: boolean;
  /** It ignores the keys of our helper, but not those of `xdotool`. */
  skipFastPasteForKonsole: boolean;
  /** Nothing has the focus. */
  isNobody: boolean;
}

/** Terminals that drop a pressed Ctrl+Shift+V, or know no such key. */
const INSERT_ONLY = ['konsole', 'xterm', 'rxvt'];

/**
 * Shift+Insert pastes in terminals and windows alike. A program inside a terminal may take Ctrl+V for a picture, so
 * whatever cannot be told apart gets Shift+Insert.
 */
export function classifyPasteTarget({
  isWayland,
  windowClass,
  program,
  isWebShell,
}: TargetFacts): Pick<LinuxPasteClassification, 'chord' | 'isTerminalTarget' | 'skipFastPasteForKonsole'> {
  const names = [windowClass, program].filter((name) => name !== null);
  const isOneOf = (parts: readonly string[]) =>
    names.some((name) => parts.some((part) => name.includes(part)));
  const isTerminalTarget = names.some(isTerminalSignature);
  const wantsInsert = isOneOf(INSERT_ONLY) || isWebShell || (isWayland && names.length === 0);
  return {
    chord: wantsInsert ? 'insert' : isTerminalTarget ? 'terminal' : 'plain',
    isTerminalTarget,
    skipFastPasteForKonsole: !isWayland && isOneOf(['konsole']),
  };
}

export async function findLinuxPasteTarget(
  session: LinuxSessionInfo,
  needs: CompositorNeeds & { programs: OutsidePrograms },
): Promise<LinuxPasteClassification> {
  const { isWayland, xwaylandAvailable } = session;
  const window: ActiveWindow =
    isWayland && !xwaylandAvailable ? unknownWindow : await findActiveWindow(needs.programs);
  const windowClass = window.windowClass ?? (await askCompositor(session, needs));
  const facts = { isWayland, windowClass, ...inspectProcess(window.pid) };
  const isNobody = !isWayland && window.isNobody === true;
  return {
    targetWindowId: window.id,
    detectedWindowClass: windowClass,
    isNobody,
    ...classifyPasteTarget(facts),
  };
}

async function askCompositor(session: LinuxSessionInfo, needs: CompositorNeeds): Promise<string | null> {
  const tell = (desktop: string, windowClass: string | null) => {
    if (windowClass) needs.logger.debug(`${desktop} window class detected`, { windowClass }, 'clipboard');
    return windowClass;
  };
  return (
    (session.isKde ? tell('KDE', await detectKdeWindowClass(needs)) : null) ??
    (session.isHyprland ? tell('Hyprland', (await findHyprlandWindow(needs)).windowClass) : null)
  );
}

/** Some terminals report no window class now and then; their process still has its name. */
function inspectProcess(pid: number | null): Pick<TargetFacts, 'program' | 'isWebShell'> {
  if (pid === null) return { program: null, isWebShell: false };
  const holdsPages = () => {
    const resources = join(dirname(realpathSync(`/proc/${pid}/exe`)), 'resources');
    return ['app.asar', 'app'].some((name) => existsSync(join(resources, name)));
  };
  return {
    program: attempt(() => readFileSync(`/proc/${pid}/comm`, 'utf8').trim().toLowerCase() || null, null),
    isWebShell: attempt(holdsPages, false),
  };
}

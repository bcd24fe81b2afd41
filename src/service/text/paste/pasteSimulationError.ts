import type { LinuxSessionInfo } from '../../core/linuxSession.ts';

export interface FailedAttempt {
  tool: string;
  error: string;
}

interface Remedies {
  session: LinuxSessionInfo;
  /** No program was there to paste into. */
  isNobodyInFront: boolean;
  ydotool: 'running' | 'stopped' | 'missing';
  hasXdotool: boolean;
  hasWtype: boolean;
}

const DAEMON_HINT =
  'Note: ydotool is installed but the ydotoold daemon is not running. Start it with: systemctl --user enable --now ydotoold';

/** Says what the user can install or do, since the text still stands on the clipboard. */
function advise({ session, isNobodyInFront, ydotool, hasXdotool, hasWtype }: Remedies): string {
  if (isNobodyInFront) {
    return 'Clipboard copied, but no program was in front to take the text. Click into one and paste with Ctrl+V.';
  }
  const needsTool = ydotool !== 'running';
  if (!session.isWayland) {
    return 'Clipboard copied, but paste simulation failed on X11. Please install xdotool or paste manually with Ctrl+V.';
  }
  if (session.isGnome || session.isKde) {
    if (needsTool && !session.xwaylandAvailable) {
      return 'Clipboard copied, but automatic pasting on Wayland requires xdotool (with XWayland) or ydotool (with ydotoold daemon running). Please paste manually with Ctrl+V.';
    }
    if (needsTool && !hasXdotool) {
      return 'Clipboard copied, but automatic pasting requires xdotool (recommended) or ydotool. Please install xdotool or paste manually with Ctrl+V.';
    }
  } else if (!session.isWlroots) {
    return 'Clipboard copied, but paste simulation failed on Wayland. Please install xdotool or paste manually with Ctrl+V.';
  } else if (needsTool && !hasXdotool && !hasWtype) {
    return 'Clipboard copied, but automatic pasting requires wtype (recommended for your compositor) or xdotool. Please install one or paste manually with Ctrl+V.';
  }
  return 'Clipboard copied, but paste simulation failed. Please paste manually with Ctrl+V.';
}

/** No way to press the keys was left. */
export class PasteSimulationError extends Error {
  readonly code = 'PASTE_SIMULATION_FAILED';
  readonly failedAttempts: readonly FailedAttempt[];

  constructor(failedAttempts: readonly FailedAttempt[], remedies: Remedies) {
    const attempts = failedAttempts.map(({ tool, error }) => `${tool} (${error})`).join(', ');
    super(
      [
        advise(remedies),
        !remedies.isNobodyInFront && remedies.ydotool === 'stopped' && DAEMON_HINT,
        attempts && `Attempted tools: ${attempts}`,
      ]
        .filter(Boolean)
        .join('\n\n'),
    );
    this.failedAttempts = failedAttempts;
  }
}

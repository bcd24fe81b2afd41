import type { LinuxSessionInfo } from '../../../shared/linuxSession.ts';
import { translate } from '../../core/i18nMain.ts';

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

/** Says what the user can install or do, since the text still stands on the clipboard. */
function advise({ session, isNobodyInFront, ydotool, hasXdotool, hasWtype }: Remedies): string {
  if (isNobodyInFront) {
    return translate('pasteFailure.nobodyInFront');
  }
  const needsTool = ydotool !== 'running';
  if (!session.isWayland) {
    return translate('pasteFailure.x11');
  }
  if (session.isGnome || session.isKde) {
    if (needsTool && !session.xwaylandAvailable) {
      return translate('pasteFailure.needsXWayland');
    }
    if (needsTool && !hasXdotool) {
      return translate('pasteFailure.needsXdotool');
    }
  } else if (!session.isWlroots) {
    return translate('pasteFailure.wayland');
  } else if (needsTool && !hasXdotool && !hasWtype) {
    return translate('pasteFailure.needsWtype');
  }
  return translate('pasteFailure.linux');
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
        !remedies.isNobodyInFront &&
          remedies.ydotool === 'stopped' &&
          translate('pasteFailure.daemonStopped'),
        attempts && translate('pasteFailure.attempted', { attempts }),
      ]
        .filter(Boolean)
        .join('\n\n'),
    );
    this.failedAttempts = failedAttempts;
  }
}

import { translate } from '../../core/i18nMain.ts';
import type { PasteAdvice } from './desktops/desktopKeys.ts';

export interface FailedAttempt {
  tool: string;
  error: string;
}

/** The text went nowhere, but still stands on the clipboard. Says what the user can install or do. */
export class PasteSimulationError extends Error {
  readonly code = 'PASTE_SIMULATION_FAILED';
  readonly failedAttempts: readonly FailedAttempt[];

  constructor(
    advice: PasteAdvice | 'nobodyInFront' | 'nobodyTookIt',
    failedAttempts: readonly FailedAttempt[] = [],
    hasStoppedDaemon = false,
  ) {
    const attempts = failedAttempts.map(({ tool, error }) => `${tool} (${error})`).join(', ');
    const parts = [
      translate(`pasteFailure.${advice}`),
      hasStoppedDaemon && translate('pasteFailure.daemonStopped'),
      attempts && translate('pasteFailure.attempted', { attempts }),
    ];
    super(parts.filter(Boolean).join('\n\n'));
    this.failedAttempts = failedAttempts;
  }
}

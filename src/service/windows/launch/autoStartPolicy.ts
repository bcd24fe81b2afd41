import type { Platform } from '../../../shared/platform.ts';
import type { LoginItemSettings } from '../../../shell/index.ts';

/** Starts the application at the edge of the screen only. Entries for the login carry it. */
export const HIDDEN_LAUNCH_FLAG = '--hidden';
/** Opens the window whatever the user has chosen for a start: it was open a moment ago. */
export const REOPEN_LAUNCH_FLAG = '--reopen';
/** The same, and leaves the keyboard to the program that has it. */
export const UNFOCUSED_LAUNCH_FLAG = '--reopen-unfocused';
export const LAUNCH_FLAGS = [HIDDEN_LAUNCH_FLAG, REOPEN_LAUNCH_FLAG, UNFOCUSED_LAUNCH_FLAG] as const;

export interface AutoStartState {
  enabled: boolean;
  requiresApproval: boolean;
}

/** Reads and writes pass the same ones: Windows only finds an entry by its whole command. */
export const getLoginItemArgs = (platform: Platform): string[] =>
  platform === 'win32' ? [HIDDEN_LAUNCH_FLAG] : [];

export const resolveAutoStartState = (platform: Platform, item: LoginItemSettings): AutoStartState =>
  platform === 'win32'
    ? { enabled: item.willLaunch === true, requiresApproval: false }
    : { enabled: item.registered, requiresApproval: item.requiresApproval === true };

/** An entry from before there was the flag opens the window at every login. */
export const needsHiddenFlagMigration = (platform: Platform, item: LoginItemSettings): boolean =>
  platform === 'win32' && item.willLaunch === true && !item.registered;

/** `item` is only known on macOS, which tells it by itself. */
export const wasLaunchedHidden = (
  platform: Platform,
  argv: readonly string[],
  item?: LoginItemSettings,
): boolean => (platform === 'darwin' ? item?.openedAtLogin === true : argv.includes(HIDDEN_LAUNCH_FLAG));

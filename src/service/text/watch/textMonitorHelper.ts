import type { Platform } from '../../../shared/platform.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

/** The program that reads text fields of other programs, and how its arguments begin. */
export interface HelperCommand {
  command: string;
  args: string[];
}

const NAMES: Record<Platform, string> = {
  darwin: 'macos-text-monitor',
  win32: 'windows-text-monitor.exe',
  linux: 'linux-text-monitor',
};

export function findTextMonitor(
  platform: Platform,
  programs: Pick<OutsidePrograms, 'helper' | 'resource'>,
): HelperCommand | null {
  const command = programs.helper(NAMES[platform]);
  if (command !== null) return { command, args: [] };
  const script = platform === 'linux' ? programs.resource('linux-text-monitor.py') : null;
  return script === null ? null : { command: 'python3', args: [script] };
}

/** Each failed attempt of the macOS helper names its error; this one says that a program shows none of its parts. */
const SHOWS_NOTHING = '(error: -25212)';

/** Whether a finished run has proved that a program never lets its text fields be read. */
export function isPersistentAxNoValueFailure(errorText: string): boolean {
  const errors = errorText.match(/\(error: -?\d+\)/g) ?? [];
  const found = errorText.includes('Got focused element');
  return !found && errors.length > 0 && errors.every((error) => error === SHOWS_NOTHING);
}

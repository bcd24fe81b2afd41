/*
 * Opens Fantastical if it is installed, otherwise Apple's Calendar, and reports which one or why
 * it failed.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { IpcResult } from '../../shared/ipcResult.ts';
import type { Platform } from '../../shared/platform.ts';
import { runProgram } from '../core/processes/runProgram.ts';

const BUNDLE_IDS = { fantastical: 'com.flexibits.fantastical2.mac', calendar: 'com.apple.iCal' };
const OPEN_TIMEOUT_MS = 5000;

/** Only macOS has a calendar application that can be named. */
export async function openCalendarApp(
  platform: Platform,
): Promise<IpcResult & { app?: keyof typeof BUNDLE_IDS }> {
  if (platform !== 'darwin') return { success: false, error: 'unsupported' };
  // Applications can be installed for the whole machine or in the user's home folder.
  const hasFantastical = ['/', homedir()].some((place) =>
    existsSync(join(place, 'Applications', 'Fantastical.app')),
  );
  const app = hasFantastical ? 'fantastical' : 'calendar';
  // The -b option has open find the application by its bundle id, so the folder found above is not
  // needed here.
  const { code, error, stderr, ended } = await runProgram('/usr/bin/open', ['-b', BUNDLE_IDS[app]], {
    timeoutMs: OPEN_TIMEOUT_MS,
  });
  if (code === 0) return { success: true, app };
  // Prefers the error of running the program, then its own message, then the exit code or, without
  // one, how it ended.
  return { success: false, error: error?.message || stderr.trim() || `open failed (${code ?? ended})` };
}

import { readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { delay } from '../../shared/async/delay.ts';

/**
 * Ends a browser that outlived its service. It still holds the profile, so a new one would hand its windows over to
 * it and end at once.
 */
export async function endOrphan(profile: string): Promise<void> {
  const pid = lockHolder(profile);
  if (pid === null || !isOurBrowser(pid, profile)) return;
  process.kill(pid);
  for (let round = 0; round < 40 && isOurBrowser(pid, profile); round++) await delay(50);
  if (isOurBrowser(pid, profile)) process.kill(pid, 'SIGKILL');
}

/** The lock is a link that names the machine and the process: `desk-4711`. */
function lockHolder(profile: string): number | null {
  try {
    return Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));
  } catch {
    return null;
  }
}

function isOurBrowser(pid: number, profile: string): boolean {
  try {
    // the browser writes blanks over the zero bytes between its arguments
    const commandLine = `${readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ')} `;
    return (
      commandLine.includes(`--user-data-dir=${profile} `) && commandLine.includes('--remote-debugging-pipe ')
    );
  } catch {
    return false;
  }
}

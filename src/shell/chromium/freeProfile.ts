import { readFileSync, readlinkSync, rmSync, statfsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { delay } from '../../shared/async/delay.ts';
import { attempt } from '../../shared/attempt.ts';

const LOCK = 'SingletonLock';
/** In a copied home it leads to the browser of the original. */
const SOCKET = 'SingletonSocket';
const LEAST_FREE_BYTES = 8 << 20;

/** A browser that cannot write while it opens the windows' storage takes it for damaged, and deletes every setting. */
export function requireRoomForProfile(profile: string): void {
  // At the first start the profile itself is still to be made
  const disk = attempt(() => statfsSync(dirname(profile)), null);
  // Some file systems report no size at all.
  if (disk && disk.blocks > 0 && disk.bavail * disk.bsize < LEAST_FREE_BYTES)
    throw Object.assign(new Error('The disk is full'), { code: 'ENOSPC' });
}

/**
 * Frees the profile of what an earlier run left there: a browser that outlived its service, to which a new one would
 * hand its windows over and end, and a lock made before this machine got another name, which a new one would respect.
 * Call it only as the single instance.
 */
export async function freeProfile(profile: string): Promise<void> {
  const pid = lockHolder(profile);
  if (pid !== null) await endBrowser(pid, profile);
  for (const name of [LOCK, SOCKET]) rmSync(join(profile, name), { force: true });
}

async function endBrowser(pid: number, profile: string): Promise<void> {
  if (!isOurBrowser(pid, profile)) return;
  process.kill(pid);
  for (let round = 0; round < 40 && isOurBrowser(pid, profile); round++) await delay(50);
  if (isOurBrowser(pid, profile)) process.kill(pid, 'SIGKILL');
}

/** The lock is a link that names the machine and the process: `desk-4711`. */
function lockHolder(profile: string): number | null {
  try {
    return Number(readlinkSync(join(profile, LOCK)).split('-').at(-1));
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

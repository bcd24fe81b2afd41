import type { Environment } from '../../../../shared/brand.ts';
import { launchChild } from '../../../core/processes/launchChild.ts';
import { killProcessGroup } from '../../../core/processes/stopProcess.ts';

const TIMEOUT_MS = 3000;
const MARK = '__ORVANE_PATH__';

/**
 * The search path that a terminal gets: an application opened from a menu has a bare one. Null when the shell does not
 * tell in time. It runs detached, as an interactive shell takes over the terminal that it finds.
 */
export function readLoginShellPath({ SHELL }: Environment): Promise<string | null> {
  if (!SHELL) return Promise.resolve(null);
  return new Promise((resolve) => {
    const args = ['-ilc', `printf '${MARK}%s${MARK}' "$PATH"`];
    const shell = launchChild(SHELL, args, { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
    let output = '';
    const settle = () => {
      clearTimeout(timer);
      resolve(output.split(MARK).slice(1, -1)[0] ?? null);
    };
    const timer = setTimeout(() => {
      killProcessGroup(shell, 'SIGKILL');
      shell.stdout?.destroy();
      settle();
    }, TIMEOUT_MS);
    shell.stdout?.setEncoding('utf8').on('data', (piece: string) => {
      output += piece;
    });
    shell.on('error', settle).on('close', settle);
  });
}

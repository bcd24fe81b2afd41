import type { Scope } from '../../shared/async/scope.ts';
import { ENV_PREFIX, type Environment, readBrandEnv } from '../../shared/brand.ts';
import { relaunchAsItStands } from '../windows/launch/relaunch.ts';

const ENDED_AT = 'BROWSER_ENDED_AT';
/** A browser that ends again within this time will not stay for longer the next time. */
const AGAIN_MS = 60_000;

/** Whether this is the start that follows on a browser's end. */
export const hasStartedAgain = (environment: Environment): boolean =>
  Date.now() - Number(readBrandEnv(ENDED_AT, environment) ?? 0) < AGAIN_MS;

/**
 * The browser has ended by itself, and every window with it: too little memory is enough for that. The application
 * starts again with the windows that were on the screen, or says why it doesn't.
 */
export function outliveBrowser(ending: Parameters<typeof relaunchAsItStands>[0], scope: Scope): void {
  if (hasStartedAgain(process.env)) {
    // The box stays when this process has gone
    scope.onStop(async () => {
      const { reportFailedStart } = await import('./failedStart.ts');
      void reportFailedStart(Object.assign(new Error('The browser ended'), { code: 'BROWSER_KEEPS_ENDING' }));
    });
    ending.quit();
    return;
  }
  process.env[ENV_PREFIX + ENDED_AT] = String(Date.now());
  relaunchAsItStands(ending);
}

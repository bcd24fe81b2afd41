import { messageOf } from '../shared/messageOf.ts';
import { logger } from './logger.ts';

/** For work that nobody waits for: what is on the screen stays, and the log hears of a failure. */
export function inBackground(work: Promise<unknown>, warning: string, scope: string): void {
  work.catch((error) => logger.warn(warning, { error: messageOf(error) }, scope));
}

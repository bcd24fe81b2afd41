import type { Logger } from '../../shared/logger.ts';
import { onceCalm } from '../core/onceCalm.ts';
import type { Store } from './store.ts';

const LOOK_EVERY_MS = 5000;

interface ReplacedDatabaseNeeds {
  database: Pick<Store, 'isReplaced'>;
  isBusy(): boolean;
  startAgain(): void;
  logger: Logger;
}

/** Has Orvane begin anew with the backup that was put in its database's place while it ran. */
export function watchDatabaseFile({ database, isBusy, startAgain, logger }: ReplacedDatabaseNeeds) {
  let giveUp: (() => void) | undefined;
  const look = setInterval(() => {
    if (!database.isReplaced()) return;
    clearInterval(look);
    logger.info('Another database stands in the place of the open one, and is read once nothing is busy');
    giveUp = onceCalm(isBusy, startAgain);
  }, LOOK_EVERY_MS).unref();
  return {
    stop() {
      clearInterval(look);
      giveUp?.();
    },
  };
}

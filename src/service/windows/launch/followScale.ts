import type { Logger } from '../../../shared/logger.ts';
import type { Shell } from '../../../shell/index.ts';
import { onceCalm } from '../../core/onceCalm.ts';

interface FollowScaleNeeds {
  shell: Pick<Shell, 'followScale'>;
  isBusy(): boolean;
  startAgain(): void;
  logger: Logger;
}

/** Begins anew where the desktop shows everything larger or smaller: our windows could hardly be read. */
export function followScale({ shell, isBusy, startAgain, logger }: FollowScaleNeeds): { stop(): void } {
  let giveUp: (() => void) | undefined;
  shell.followScale((isOther) => {
    giveUp?.();
    giveUp = isOther ? onceCalm(isBusy, startAgain) : undefined;
    if (isOther)
      logger.info('The desktop has another scale, which is followed once nothing is busy', {}, 'window');
  });
  return { stop: () => giveUp?.() };
}

import type { Environment } from '../../../shared/brand.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Translate } from '../../../shared/translate.ts';

export interface DesktopNeeds {
  platform: Platform;
  /** Of the user's session: which desktop it is, and where its bus and its tools are. */
  environment: Environment;
  translate: Translate;
  /** Whether what the desktop tells of keys may be about those of this application. */
  areOwnKeysHeard?(): boolean;
  logger: Logger;
}

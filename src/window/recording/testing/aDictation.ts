import { silentLogger } from '../../../shared/logger.ts';
import { Dictation, type DictationKind } from '../engine/dictation.ts';

/** For parts that only pass it on, or ask whether it is still wanted. */
export const aDictation = (kind: DictationKind = {}): Dictation =>
  new Dictation(kind, {
    bridge: {} as never,
    getSettings: () => ({ autoPasteEnabled: true }),
    logger: silentLogger,
  });

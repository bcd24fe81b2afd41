import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import {
  executeTranslationChain,
  type TranslationResult,
} from '../../../shared/reasoning/translationChain.ts';
import type { ModelCall, TranslationRoute } from './reasoningRoute.ts';

interface TranslationNeeds {
  ask(text: string, call: ModelCall): Promise<string>;
  cleanUp(text: string, call: ModelCall): Promise<string>;
  logger: Pick<Logger, 'warn'>;
  /** The raw transcript is translated instead. */
  onCleanupFailure(error: unknown): void;
  onEmptyTranslation?(): void;
}

/** For a dictation just spoken and for one tried again from the history. It fails only when the translation does. */
export const runTranslationChain = (
  text: string,
  route: TranslationRoute,
  { ask, cleanUp, logger, onCleanupFailure, onEmptyTranslation }: TranslationNeeds,
): Promise<TranslationResult> =>
  executeTranslationChain({
    text,
    cleanupReachable: route.cleanup !== null,
    shouldTranslate: route.shouldTranslate,
    runCleanup: async (spoken) => route.cleanup && cleanUp(spoken, route.cleanup),
    runTranslate: (cleaned) => ask(cleaned, route),
    onCleanupError(error) {
      const message = 'Cleanup step failed in translation chain, translating raw transcript';
      logger.warn(message, { error: messageOf(error) }, 'reasoning');
      onCleanupFailure(error);
    },
    onEmptyTranslate() {
      logger.warn('Translation step returned empty text, keeping previous text', {}, 'reasoning');
      onEmptyTranslation?.();
    },
    onUnchangedTranslate: () =>
      logger.warn('Translation step returned unchanged text, keeping source text', {}, 'reasoning'),
  });

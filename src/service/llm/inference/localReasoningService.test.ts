import { expect, test } from 'vitest';
import { silentLogger as logger } from '../../../shared/logger.ts';
import { LocalReasoningService } from './localReasoningService.ts';

test.each([
  ['of Latin letters', 'a', 'dictationCleanup', 728],
  ['of Greek letters, each of which may be a token', 'α', 'dictationCleanup', 1328],
  ['that becomes one of such letters', 'a', 'dictationTranslation', 1928],
] as const)(
  'the answer to 900 letters has room for a text %s',
  async (_kind, letter, inferenceScope, room) => {
    const service = new LocalReasoningService({
      inference: {
        runInference: async (_model, _text, { maxTokens }) => String(maxTokens),
        readAhead: async () => undefined,
      },
      models: { getAllModels: () => [] },
      server: { isAvailable: () => true },
      logger,
    });
    expect(await service.processText(letter.repeat(900), 'one', { inferenceScope })).toBe(String(room));
  },
);

/*
 * Checks how switching debug logging rewrites the text of a settings file.
 */
import { expect, it } from 'vitest';
import { withDebugLogging } from './logChannels.ts';

// 'A=1' with and without a final newline end up the same, and switching off adds no line where
// none sets the level.
it.each([
  ['', true, '\n# Debug logging setting\nORVANE_LOG_LEVEL=debug'],
  ['A=1', true, 'A=1\n\n# Debug logging setting\nORVANE_LOG_LEVEL=debug'],
  ['A=1\n', true, 'A=1\n\n# Debug logging setting\nORVANE_LOG_LEVEL=debug'],
  ['  ORVANE_LOG_LEVEL=warn\nA=1', true, 'ORVANE_LOG_LEVEL=debug\nA=1'],
  [
    '# Debug logging setting\nORVANE_LOG_LEVEL=debug',
    false,
    '# Debug logging setting\nORVANE_LOG_LEVEL=info',
  ],
  ['A=1\n', false, 'A=1\n'],
])('%j, debug %s', (text, on, expected) => expect(withDebugLogging(text, on)).toBe(expected));

import { expect, test } from 'vitest';
import { estimateTokens } from './estimateTokens.ts';

test('a wide character is a token, and so are three others', () => {
  expect(['Hello, 世界', '', '𠀀'].map(estimateTokens)).toEqual([5, 0, 1]);
});

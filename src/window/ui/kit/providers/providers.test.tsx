import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { ProviderIcon } from './ProviderIcon.tsx';
import { getProviderIcon, getRemoteProviderIcon, MONOCHROME_PROVIDERS } from './providerIcons.ts';

test('whisper shares the mark of its maker; nothing else has one by accident', () => {
  expect(getProviderIcon('whisper')).toBe(getProviderIcon('openai'));
  expect(['custom', 'constructor', ''].map(getProviderIcon)).toEqual([undefined, undefined, undefined]);
});

test.each([
  ['~anthropic', 'claude-sonnet', 'anthropic'],
  ['x-ai', 'grok-4', 'xai'],
  ['meta-llama', 'llama-3.1-8b', 'llama'],
  ['google', 'Gemma-7b', 'gemma'],
  ['google', 'gemini-3.5-flash', 'gemini'],
  ['openai', undefined, 'openai'],
  ['somebody', 'model', 'none'],
])('a model of %s named %s shows the mark of %s', (prefix, model, key) => {
  const expected = { icon: getProviderIcon(key), invertInDark: MONOCHROME_PROVIDERS.includes(key) };
  expect(getRemoteProviderIcon(prefix, model)).toEqual(expected);
});

test('a provider is drawn with its mark, or with a general sign', () => {
  const signs = ['custom', 'local', 'unknown'].map(
    (provider) => render(<ProviderIcon provider={provider} />).container.firstElementChild,
  );
  expect(new Set(signs.map((sign) => sign?.getAttribute('data-icon'))).size).toBe(3);
  render(<ProviderIcon provider="anthropic" />);
  expect(screen.getByAltText('anthropic icon').className).toBe('size-5 icon-monochrome');
});

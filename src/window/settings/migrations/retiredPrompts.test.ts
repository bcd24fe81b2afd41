/*
 * Runs the prompt sweep with a set of one known digest instead of the built-in list, and checks
 * the state as well as localStorage.
 */
import { expect, test } from 'vitest';
import { openSettings } from '../testing/testSettings.ts';
import { sweepRetiredPromptOverrides } from './retiredPrompts.ts';

/**
 * SHA-256 of 'hello' in lower-case hex, the form in which the sweep compares.
 */
const hello = '2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824';

// The translate prompt differs by one trailing space, which is enough for another digest.
test('an old default gives way to the newest one; what the user wrote stays', async () => {
  const { settings } = openSettings({ 'customPrompt.cleanup': 'hello', 'customPrompt.translate': 'hello ' });
  await sweepRetiredPromptOverrides(settings, new Set([hello]));
  expect(settings.state.customPrompts).toMatchObject({ cleanup: '', translate: 'hello ' });
  expect(localStorage.getItem('customPrompt.cleanup')).toBeNull();
  expect(localStorage.getItem('customPrompt.cleanup.retired')).toBe('hello');
});

test('a prompt that the user saves meanwhile stays', async () => {
  const { settings } = openSettings({ 'customPrompt.cleanup': 'hello' });
  // Not awaited yet, so that 'Mine' is saved while the digest of 'hello' is still being worked
  // out.
  const removed = sweepRetiredPromptOverrides(settings, new Set([hello]));
  settings.state.setCustomPrompt('cleanup', 'Mine');
  await removed;
  expect(settings.state.customPrompts.cleanup).toBe('Mine');
});

import { expect, it } from 'vitest';
import {
  DICTATION_INPUT_KIND,
  resolveAgentDictationPillState,
  shouldBlockDictationWhilePanelOpen,
} from './dictationLifecycle.ts';
import { isOnboardingInputAllowed, type OnboardingDemoKind } from './onboardingInputPolicy.ts';

it.each([
  { isOpen: false, passing: ['dictation', 'assistant', 'translation'] },
  { isOpen: true, passing: ['dictation', 'assistant'] },
])("lets $passing past the assistant's panel that is open: $isOpen", ({ isOpen, passing }) => {
  expect(
    DICTATION_INPUT_KIND.filter((inputKind) => !shouldBlockDictationWhilePanelOpen(isOpen, inputKind)),
  ).toEqual(passing);
});

it.each<[boolean, OnboardingDemoKind | null, string[]]>([
  [false, null, ['dictation', 'assistant', 'translation', 'meeting']],
  [true, null, []],
  [true, 'dictation', ['dictation']],
  [true, 'assistant', ['assistant']],
])('with the first run active: %s and the demo %s, lets %o through', (active, demo, passing) => {
  const kinds = [...DICTATION_INPUT_KIND, 'meeting'] as const;
  expect(kinds.filter((kind) => isOnboardingInputAllowed(active, demo, kind))).toEqual(passing);
});

it('shows the agent pill only what it may stop', () => {
  expect(resolveAgentDictationPillState('processing', 'translation')).toEqual({
    lifecycle: 'idle',
    interactive: false,
  });
  expect(resolveAgentDictationPillState('idle', 'translation')).toEqual({
    lifecycle: 'idle',
    interactive: true,
  });
  expect(resolveAgentDictationPillState('recording', 'dictation')).toEqual({
    lifecycle: 'recording',
    interactive: true,
  });
});

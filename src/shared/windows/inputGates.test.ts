import { expect, it } from 'vitest';
import {
  DICTATION_INPUT_KIND,
  resolveAgentDictationPillState,
  shouldBlockDictationWhilePanelOpen,
} from './dictationLifecycle.ts';
import { isOnboardingInputAllowed, type OnboardingDemoKind } from './onboardingInputPolicy.ts';

it.each([
  { open: false, busy: false, agentPill: false, passing: ['dictation', 'assistant', 'translation'] },
  { open: false, busy: true, agentPill: true, passing: [] },
  { open: true, busy: false, agentPill: true, passing: ['dictation', 'assistant'] },
  { open: true, busy: false, agentPill: false, passing: ['assistant'] },
  { open: true, busy: true, agentPill: true, passing: ['dictation'] },
  { open: true, busy: true, agentPill: false, passing: [] },
])(
  'lets $passing past a panel: open $open, busy $busy, with an agent pill $agentPill',
  ({ open, busy, agentPill, passing }) => {
    const facts = { assistantPanelOpen: open, assistantPanelBusy: busy, companionAvailable: agentPill };
    expect(
      DICTATION_INPUT_KIND.filter(
        (inputKind) => !shouldBlockDictationWhilePanelOpen({ ...facts, inputKind }),
      ),
    ).toEqual(passing);
  },
);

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

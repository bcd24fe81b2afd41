/*
 * Pins down, fact by fact, how the pill and its panels look and react. Most cases feed plain facts
 * to a resolver and compare its answer, so they need no rendering and share nothing. The entrance
 * of a recording is the exception: its hook runs on real React effects and timeouts, so those
 * cases render it and move a fake clock forward. What the hook returns is a phase, and a separate
 * table checks how such a phase is drawn.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { getAssistantFooterTransitionTimeline, resolveAssistantResponseReady } from './assistantFooter.ts';
import { type ListeningEntrancePhase, resolveListeningEntrancePresentation } from './listeningEntrance.ts';
import { getLiveTranscriptEntranceTimeline } from './liveTranscriptEntrance.ts';
import { resolveVoicePillDock, type VoicePillDock } from './pillDock.ts';
import { isVoicePillActivationKey, resolveVoicePillInteraction } from './pillInteraction.ts';
import { resolvePillVisualSuppression, shouldSuppressPillForAssistantActions } from './pillSuppression.ts';
import { resolveVoicePanelCorePresentation } from './pillSurface.ts';
import { useListeningEntrancePhase } from './useListeningEntrancePhase.ts';

describe('the entrance of a recording', () => {
  // The hook schedules its phases with setTimeout, so the clock must be fake before the first
  // render; otherwise its timers could not be advanced.
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  // Renders the hook with a recording already running. The handoff is a prop, so that a case can
  // change it later by rerendering.
  const start = (afterAssistantFooterHandoff = false) => {
    const hook = renderHook(
      ({ isRecording, handoff }) =>
        useListeningEntrancePhase(isRecording, { afterAssistantFooterHandoff: handoff }),
      { initialProps: { isRecording: true, handoff: afterAssistantFooterHandoff } },
    );
    // The time counts from the previous call, not from the start of the recording. Without act the
    // state set by a timer might not be rendered when the result is read.
    const phaseAt = (elapsed: number) => {
      act(() => void vi.advanceTimersByTime(elapsed));
      return hook.result.current;
    };
    return { ...hook, phaseAt };
  };

  it('thinks, grows, holds and then shows its waveform', () => {
    const { phaseAt } = start();
    // The calls run from left to right and add up to 0, 259, 260, 560 and 660 ms. The second one
    // stands a millisecond before the pill expands, which fixes that limit exactly.
    expect([phaseAt(0), phaseAt(259), phaseAt(1), phaseAt(300), phaseAt(100)]).toEqual([
      'thinking',
      'thinking',
      'expanding',
      'settled',
      'waveform',
    ]);
  });

  it('waits for the footer of an open assistant, even when that closes meanwhile', () => {
    const { phaseAt, rerender } = start(true);
    // The hook reads its options only when isRecording changes, so losing the handoff here must
    // not move timers that are already set. The phases still come at 420, 720 and 820 ms, each 160
    // ms later than without a handoff.
    rerender({ isRecording: true, handoff: false });
    expect([phaseAt(419), phaseAt(1), phaseAt(300), phaseAt(100)]).toEqual([
      'thinking',
      'expanding',
      'settled',
      'waveform',
    ]);
  });

  it('ends with the recording', () => {
    const { phaseAt, rerender } = start();
    // At 300 ms the pill is expanding and two timers are still pending, for 560 and 660 ms. The
    // next 1000 ms would reach both, so the phase stays idle only if stopping has cleared them.
    phaseAt(300);
    rerender({ isRecording: false, handoff: false });
    expect(phaseAt(1000)).toBe('idle');
  });

  it.each<[ListeningEntrancePhase, string]>([
    ['idle', 'logo'],
    ['thinking', 'logo'],
    ['expanding', 'capsule'],
    ['settled', 'capsule'],
    ['waveform', 'capsule with waveform'],
  ])('shows the phase "%s" as a %s', (phase, look) => {
    // The idle row also says that a recording runs: the hook returns this pair on its first
    // render, before its layout effect has set the phase to thinking.
    const { collapseToLogo, compactPill, waveformVisible } = resolveListeningEntrancePresentation({
      isRecording: true,
      phase,
    });
    const capsule = waveformVisible ? 'capsule with waveform' : 'capsule';
    // A pill that is neither a logo nor compact gives false here, which matches none of the looks
    // and fails the case.
    expect(collapseToLogo ? 'logo' : compactPill && capsule).toBe(look);
  });
});

test('the live transcript unfolds beat by beat', () => {
  // The beats are 320, 390, 310, 220, 400 and 280 ms apart. Since toEqual compares the whole
  // object, a beat that is added or dropped fails as well.
  expect(getLiveTranscriptEntranceTimeline()).toEqual({
    horizontalAtMs: 320,
    controlsAtMs: 710,
    prepareAtMs: 1020,
    panelAtMs: 1240,
    contentAtMs: 1640,
    streamAtMs: 1920,
  });
});

test.each([
  [true, 180],
  [false, 220],
])('the footer hands over once what it held is gone (answer ready: %s)', (ready, handoffAtMs) => {
  // Both transitions settle at 400 ms; a ready answer only hands over 40 ms sooner, which leaves
  // 220 ms instead of 180 for the rest.
  expect(getAssistantFooterTransitionTimeline(ready)).toMatchObject({ handoffAtMs, settledAtMs: 400 });
});

test('an answer is ready only when nothing of it is still to come', () => {
  const finished = {
    responseContent: 'Done',
    isBusy: false,
    isStreaming: false,
    voiceState: 'idle',
    requestPending: false,
  };
  expect(resolveAssistantResponseReady(finished)).toBe(true);
  // Each entry spoils a single fact of a finished answer, so a condition that is no longer checked
  // shows up by itself.
  for (const missing of [
    { responseContent: '' },
    { isBusy: true },
    { isStreaming: true },
    { voiceState: 'listening' },
    { requestPending: true },
  ]) {
    expect(resolveAssistantResponseReady({ ...finished, ...missing })).toBe(false);
  }
});

// The rows also fix who wins. A centred start ignores the direction, and an open assistant
// overrides the centre. The live transcript keeps the pill at the right while it encapsulates and
// has it at the left once the controls come.
test.each<[Partial<Parameters<typeof resolveVoicePillDock>[0]>, VoicePillDock]>([
  [{}, 'bottom-right'],
  [{ horizontalDirection: 'left' }, 'bottom-left'],
  [{ panelStartPosition: 'center', horizontalDirection: 'left' }, 'center'],
  [{ panelStartPosition: 'center', assistantOpen: true }, 'assistant-bottom-right'],
  [
    { liveTranscriptOpen: true, liveTranscriptEntrancePhase: 'encapsulate' },
    'live-transcript-encapsulated-bottom-right',
  ],
  [{ liveTranscriptOpen: true, liveTranscriptEntrancePhase: 'controls' }, 'live-transcript-bottom-left'],
])('with %o the pill docks at %s', (facts, dock) => {
  expect(
    resolveVoicePillDock({
      liveTranscriptOpen: false,
      liveTranscriptEntrancePhase: 'idle',
      assistantOpen: false,
      panelStartPosition: 'bottom-right',
      ...facts,
    }),
  ).toBe(dock);
});

test('a panel that opens takes the surface from one that closes', () => {
  const closed = {
    assistantOpen: false,
    assistantMounted: false,
    liveTranscriptOpen: false,
    liveTranscriptMounted: false,
  };
  const surface = (facts: Partial<typeof closed>) =>
    resolveVoicePanelCorePresentation({ ...closed, ...facts });
  // Being open counts for more than being merely mounted, whichever panel it is. When both are
  // only mounted, the assistant keeps the surface although it is not open.
  expect([
    surface({ assistantOpen: true, liveTranscriptMounted: true }),
    surface({ assistantMounted: true, liveTranscriptOpen: true }),
    surface({ assistantMounted: true, liveTranscriptMounted: true }),
    surface({}),
  ]).toEqual([
    { mode: 'assistant', open: true },
    { mode: 'live-transcript', open: true },
    { mode: 'assistant', open: false },
    { mode: null, open: false },
  ]);
});

// The last two columns are pillInteractive and cancelVisible. A live transcript shows the cancel
// button without a pointer, and a mounted assistant turns both off even for a hovered recording.
test.each([
  ['at rest', {}, true, false],
  ['recording', { isRecording: true }, true, false],
  ['recording under the pointer', { isRecording: true, isHovered: true }, true, true],
  ['processing under the pointer', { isProcessing: true, isHovered: true }, true, true],
  ['recording with a live transcript', { isRecording: true, liveTranscriptMounted: true }, true, true],
  ['processing with a live transcript', { isProcessing: true, liveTranscriptMounted: true }, false, true],
  ['in the assistant', { isRecording: true, isHovered: true, assistantMounted: true }, false, false],
])('%s', (_situation, facts, pillInteractive, cancelVisible) => {
  const atRest = {
    assistantMounted: false,
    liveTranscriptMounted: false,
    isRecording: false,
    isProcessing: false,
  };
  expect(resolveVoicePillInteraction({ ...atRest, ...facts })).toEqual({ pillInteractive, cancelVisible });
});

test('a dictation keeps the pill in sight while the assistant closes, but not under a changing window', () => {
  const closing = {
    dictationErrorSuppressed: false,
    assistantActionsSuppressed: false,
    assistantClosing: true,
    panelReturnResizeActive: false,
    hasLiveActivity: true,
  };
  // Live activity outweighs the closing assistant, but not a suppression for a dictation error, as
  // the third expectation shows.
  expect(resolvePillVisualSuppression(closing)).toBe(false);
  expect(resolvePillVisualSuppression({ ...closing, hasLiveActivity: false })).toBe(true);
  expect(resolvePillVisualSuppression({ ...closing, dictationErrorSuppressed: true })).toBe(true);
  const actions = { assistantOpen: true, footerPillVisible: false, hasLiveActivity: true };
  // Here live activity counts only while the assistant closes; with an assistant that stays open
  // the pill still gives way to the actions.
  expect(shouldSuppressPillForAssistantActions({ ...actions, assistantClosing: true })).toBe(false);
  expect(shouldSuppressPillForAssistantActions({ ...actions, assistantClosing: false })).toBe(true);
});

test('only Enter and the space bar press the pill', () => {
  // Browsers report the space bar as a single space; the older name 'Spacebar' is deliberately not
  // accepted.
  expect(['Enter', ' ', 'Spacebar', 'Escape', 'a'].filter(isVoicePillActivationKey)).toEqual(['Enter', ' ']);
});

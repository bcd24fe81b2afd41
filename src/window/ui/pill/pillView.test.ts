/*
 * Checks which control state the pill view arrives at, and when it offers to bring back a closed
 * transcript. Each case changes a few facts against a shared resting state and runs the real
 * resolver with its presentation helpers, so a changed rule in those helpers can fail here too.
 */
import { expect, test } from 'vitest';
import { type AssistantFacts, NO_ASSISTANT, resolvePillView } from './pillView.ts';
import { NO_TRANSCRIPT } from './transcript/liveTranscriptCard.ts';

type Facts = Parameters<typeof resolvePillView>[0];

const atRest: Facts['activity'] = {
  isRecording: false,
  isProcessing: false,
  isPreparing: false,
  isAssistantVoice: false,
  micCaptureStatus: 'inactive',
};
const openAssistant: AssistantFacts = { ...NO_ASSISTANT, open: true, mounted: true };

/**
 * The entrance defaults to its last phase, so a recording shows without its opening steps. Keys in
 * `around` replace whole defaults: a case that passes `assistant` must give all its fields.
 */
const view = (activity: Partial<Facts['activity']>, around: Partial<Omit<Facts, 'activity'>> = {}) =>
  resolvePillView({
    activity: { ...atRest, ...activity },
    hovered: false,
    entrancePhase: 'waveform',
    assistant: NO_ASSISTANT,
    liveTranscript: NO_TRANSCRIPT,
    dictationErrorSuppressed: false,
    panelReturnResizeActive: false,
    ...around,
  });

// Each row holds a name, the changed activity, the changed surroundings and the expected control
// state. Beside an open assistant a plain recording is not the pill's own, so it falls back to
// 'idle'; with `isAssistantVoice` set, the same recording counts.
test.each<[string, Partial<Facts['activity']>, Partial<Omit<Facts, 'activity'>>, string]>([
  ['at rest', {}, {}, 'idle'],
  ['under the pointer', {}, { hovered: true }, 'hover'],
  ['preparing', { isPreparing: true }, { hovered: true }, 'processing'],
  ['recording', { isRecording: true, micCaptureStatus: 'active' }, {}, 'recording'],
  ['without a microphone', { isRecording: true, micCaptureStatus: 'reconnecting' }, {}, 'unavailable'],
  ['transcribing', { isProcessing: true }, {}, 'thinking'],
  ['beside an open assistant', { isRecording: true }, { assistant: openAssistant }, 'idle'],
  [
    'recording for the open assistant',
    { isRecording: true, isAssistantVoice: true },
    { assistant: openAssistant },
    'recording',
  ],
  ['with a thinking assistant', {}, { assistant: { ...openAssistant, thinking: true } }, 'thinking'],
])('a pill %s', (_situation, activity, around, state) => {
  expect(view(activity, around).controlState).toBe(state);
});

test('a transcript closed by hand can be brought back while its dictation runs', () => {
  const around = { liveTranscript: { ...NO_TRANSCRIPT, manuallyCollapsed: true } };
  expect(view({ isProcessing: true }, around).canReopenLiveTranscript).toBe(true);
  expect(view({}, around).canReopenLiveTranscript).toBe(false);
  expect(view({ isProcessing: true, isAssistantVoice: true }, around).canReopenLiveTranscript).toBe(false);
  // An open assistant is also mounted, and that alone rules out the offer.
  expect(view({ isProcessing: true }, { ...around, assistant: openAssistant }).canReopenLiveTranscript).toBe(
    false,
  );
});

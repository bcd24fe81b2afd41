/*
 * Pins down the rules of the first run that work without a screen: the order of steps and
 * chapters, where a stored step resumes, which records are refused or repaired, how a key is
 * masked and how the time left is told. `stepsOf` and `parse` start from a valid base, so a row
 * names just what differs from it.
 */
import { expect, it } from 'vitest';
import { DownloadEtas } from './downloadEtas.ts';
import { maskKeyForDisplay } from './maskKeyForDisplay.ts';
import { createOnboardingSession, parseOnboardingSession } from './session.ts';
import {
  buildOnboardingSteps,
  legacyOnboardingStep,
  nearestOnboardingStep,
  type OnboardingFlowInputs,
  onboardingChapter,
} from './steps.ts';

const stepsOf = (inputs: Partial<OnboardingFlowInputs>) =>
  buildOnboardingSteps({
    setupMode: 'local',
    cloudSetupRequested: false,
    cloudAvailable: false,
    localSetupPending: false,
    ...inputs,
  });

/**
 * Both are needed, along with the local mode from `stepsOf`. The request alone leaves the usual
 * order, as the second row below shows.
 */
const CLOUD_FIRST = { cloudSetupRequested: true, cloudAvailable: true };

it.each([
  [{ setupMode: null }, ''],
  [{ cloudSetupRequested: true }, 'local-dictation local-assistant dictation-demo finish'],
  [{ cloudAvailable: true, localSetupPending: true }, 'local-dictation local-assistant cloud finish'],
  [{ setupMode: 'byok', localSetupPending: true }, 'byok-dictation byok-assistant dictation-demo finish'],
  [CLOUD_FIRST, 'cloud local-dictation dictation-demo finish'],
] as const)('after the choice %o come: %s', (inputs, following) => {
  // The first three steps are the same in every flow and are cut off. Without a mode nothing
  // follows them, hence the empty text.
  expect(stepsOf(inputs).slice(3).join(' ')).toBe(following);
});

it.each([
  ['finish', { setupMode: null }, 'setup-choice'],
  ['notes', { setupMode: null }, 'dictation-hotkey'],
  ['byok-dictation', {}, 'setup-choice'],
  ['local-assistant', CLOUD_FIRST, 'cloud'],
] as const)('resumes a stored %s with %o at %s', (stored, inputs, step) => {
  // Distance is counted in the canonical order. 'notes' at 8 is 3 away from both
  // 'dictation-hotkey' at 5 and 'setup-choice' at 11, and the stable sort keeps the one that is
  // shown first. 'local-assistant' at 15 lies between 'local-dictation' and 'cloud' in the same
  // way, and there the cloud comes first.
  expect(nearestOnboardingStep(stored, stepsOf(inputs))).toBe(step);
});

it("reads older builds' step numbers", () => {
  // ' 4x' parses as 4, '12' is cut down to the last number, 7, and '-1' and 'abc' find no entry
  // and fall back to the first step.
  expect(['3', ' 4x', '12', '-1', 'abc', null, 'cloud'].map(legacyOnboardingStep).join(' ')).toBe(
    'permissions dictation-hotkey setup-choice permissions permissions permissions cloud',
  );
});

it('counts chapters in the order in which they come', () => {
  // With the cloud first its chapter moves from 4 to 2. Without the cloud the total is 4 and not
  // 5, and 'finish' belongs to no chapter.
  expect([
    onboardingChapter('cloud', stepsOf(CLOUD_FIRST), true),
    onboardingChapter('local-assistant', stepsOf({}), false),
    onboardingChapter('finish', stepsOf({}), false),
  ]).toEqual([{ name: 'cloud', index: 2, total: 5 }, { name: 'models', index: 2, total: 4 }, null]);
});

/**
 * The way through JSON matters: a property set to undefined vanishes, which is how the rows below
 * leave out a field.
 */
const parse = (change: object) =>
  parseOnboardingSession(JSON.stringify({ ...createOnboardingSession(), ...change }));

it.each([
  { version: '2' },
  { currentStepId: 'welcome' },
  { setupMode: undefined },
  { selfHostedRequested: null },
  { cloudChoices: { summaries: true } },
])('ignores a record with %o', (change) => {
  expect(parse(change)).toBeNull();
});

it.each([
  [
    { setupMode: 'cloud', cloudSetupRequested: true },
    { setupMode: null, cloudSetupRequested: false },
  ],
  [{ history: ['welcome', 'permissions', 3] }, { history: ['permissions'] }],
  [
    { currentStepId: 'dictation-demo', resume: undefined },
    { resume: { dictationHotkeyConfirmed: true, assistantHotkeyConfirmed: false } },
  ],
  [
    {
      resume: {
        dictationDemoCompleted: 'true',
        byok: { 'byok-dictation': { baseUrl: 5, customModel: 'm' } },
      },
    },
    {
      resume: {
        dictationDemoCompleted: false,
        byok: { 'byok-dictation': { baseUrl: '', customModel: 'm' } },
      },
    },
  ],
])('repairs a record with %j', (change, read) => {
  // Compares just the fields that a row names.
  expect(parse(change)).toMatchObject(read);
});

it.each([
  ['eleven-char', '•••••••••••'],
  ['sk-proj-abcdefghijk', 'sk-proj-••••••••••••••ijk'],
  ['-abcdefghijk', '-ab••••••••••••••ijk'],
  ['orvane-saved-key:openai', '••••••••••••••'],
])('masks the key %s', (key, masked) => {
  // 'eleven-char' is one short of the 12 characters from which the ends are shown. A prefix
  // reaches to the last dash within the first nine characters, and needs something before it, so
  // '-abcdefghijk' shows its first three instead.
  expect(maskKeyForDisplay(key)).toBe(masked);
});

it('tells the time left once a download has moved, and starts over with it', () => {
  const etas = new DownloadEtas();
  const readings = [
    [0, 0],
    [20, 0],
    [20, 10],
    [40, 30],
    [40, 35],
    [25, 40],
  ] as const;
  // From 20 to 40 percent took 30 seconds, so the other 60 take 90. A reading that has not moved
  // repeats the answer, and a fall to 25 begins anew with null.
  expect(readings.map(([percent, second]) => etas.secondsLeft('base', percent, second * 1000))).toEqual([
    null,
    null,
    null,
    90,
    90,
    null,
  ]);
});

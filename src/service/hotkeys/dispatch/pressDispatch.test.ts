import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ActivationMode } from '../../../shared/hotkeys/hotkeyClasses.ts';
import { silentLogger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import { type InputFacts, InputState } from '../../windows/inputState.ts';
import { FakeWindow, PushLog } from '../../windows/testing/fakeShell.ts';
import { PressDispatch } from './pressDispatch.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

interface Surroundings extends Partial<InputFacts> {
  platform?: Platform;
  mode?: ActivationMode;
  agentPillAvailable?: boolean;
}

/** Everything that happens, in its order. */
function aDispatch({ platform = 'linux', mode = 'tap', agentPillAvailable = false, ...facts }: Surroundings) {
  const push = new PushLog();
  const log = push.sent as unknown[];
  const input = new InputState();
  input.change(facts);
  const dispatch = new PressDispatch({
    platform,
    hotkeys: { currentHotkey: 'F8', activationMode: mode },
    input,
    pill: {
      window: new FakeWindow(1, { path: '/' }),
      placement: { cancelPendingPlacement: () => log.push('cancel placement') },
      showDictationPanel: ({ reposition }) => log.push(reposition ? 'show at the cursor' : 'show'),
      hideAtRest: () => log.push('hide at rest'),
    },
    agentPill: { available: agentPillAvailable, showAgentDictationPill: () => log.push('show agent pill') },
    captureTarget: async () => {
      log.push('capture target');
      return null;
    },
    startManualMeeting: async () => void log.push('meeting'),
    push,
    logger: silentLogger,
  });
  const take = () => log.splice(0);
  return { dispatch, input, take };
}

const PREPARE = ['onPrepareDictation', { inputKind: 'dictation' }];
const TAPPED = ['capture target', 'show at the cursor', ['onToggleDictation']];
const START = ['capture target', 'show at the cursor', ['onStartDictation']];

describe('a tap', () => {
  test('starts a dictation where the text is to go', () => {
    const { dispatch, take } = aDispatch({});
    dispatch.createHotkeyCallback()('F8');
    expect(take()).toEqual([PREPARE, 'capture target', 'show at the cursor', ['onToggleDictation']]);
  });

  test('stops a recording, and looks again where the text is to go', () => {
    const { dispatch, take } = aDispatch({ lifecycle: 'recording' });
    dispatch.createHotkeyCallback()('F8');
    expect(take()).toEqual(['capture target', 'cancel placement', 'show', ['onToggleDictation']]);
  });

  test('is heard while holding is chosen, from a desktop that does not tell yet when keys are let go', () => {
    const { dispatch, take } = aDispatch({ mode: 'push' });
    const press = dispatch.createHotkeyCallback();
    press();
    expect(take()).toEqual([PREPARE, ...TAPPED]);
    press('F8'); // the shell's: a key listener tells both ends of it
    expect(take()).toEqual([]);
  });

  test.each<[string, Surroundings, unknown[]]>([
    ['a hotkey is chosen', { capturingHotkey: true }, []],
    ['the first run holds the screen', { onboardingActive: true }, []],
    ['the screen is locked', { screenLocked: true }, []],
  ])('does nothing while %s', (_, surroundings, seen) => {
    const { dispatch, take } = aDispatch(surroundings);
    dispatch.createHotkeyCallback()('F8');
    expect(take()).toEqual(seen);
  });

  test.each<[string, Surroundings, unknown[]]>([
    ['a transcript is worked on', { lifecycle: 'processing' }, []],
    ['a command is thought about', { assistantPanelBusy: true }, []],
    ['the agent pill still loads', { assistantPanelOpen: true }, ['show agent pill']],
  ])('starts a dictation while %s, for the user speaks already', (_, surroundings, before) => {
    const { dispatch, take } = aDispatch(surroundings);
    dispatch.createHotkeyCallback()('F8');
    expect(take()).toEqual([...before, PREPARE, ...TAPPED]);
  });

  test('of the assistant passes only in its own demo', async () => {
    const { dispatch, take } = aDispatch({ onboardingActive: true, onboardingDemoKind: 'assistant' });
    dispatch.createHotkeyCallback()('F8');
    dispatch.createTranslationCallback()('F6');
    dispatch.createMeetingCallback()('F7');
    expect(take()).toEqual([]);
    dispatch.createAssistantCallback()('F9');
    expect(take().at(-1)).toEqual(['onToggleVoiceAgent']);
  });
});

describe('a held key', () => {
  test.each([
    [100, [['onCancelDictationPreparation'], 'hide at rest']],
    [200, [...START, ['onStopDictation']]],
    [400_000, [...START, ['onDictationForceStopped', { reason: 'timeout' }], ['onStopDictation']]],
  ])('let go after %i ms', (duration, rest) => {
    const { dispatch, take } = aDispatch({ mode: 'push' });
    const press = dispatch.createHotkeyCallback();
    press('F8', 'down');
    press('F8', 'down');
    vi.advanceTimersByTime(duration);
    press('F8', 'up');
    expect(take()).toEqual([PREPARE, 'show at the cursor', ...rest]);
  });

  test('that was only brushed leaves nothing, though its end is told late', () => {
    const { dispatch, take } = aDispatch({ mode: 'push' });
    const press = dispatch.createHotkeyCallback();
    press(undefined, 'down');
    vi.advanceTimersByTime(900);
    take();
    press(undefined, 'slip');
    expect(take()).toEqual([['onCancelDictationPreparation'], ['onCancelHotkeyPressed']]);
  });

  test('is let go even while the pill is busy', () => {
    const { dispatch, input, take } = aDispatch({ mode: 'push' });
    const press = dispatch.createHotkeyCallback();
    press(undefined, 'down');
    vi.advanceTimersByTime(200);
    input.change({ lifecycle: 'processing' });
    press(undefined, 'up');
    expect(take().at(-1)).toEqual(['onStopDictation']);
    input.change({ lifecycle: 'idle' });
    press(undefined, 'down');
    expect(take()).toEqual([PREPARE, 'show at the cursor']);
  });

  test('ends what was begun by a click, and begins the next dictation before the last is known to have ended', () => {
    const { dispatch, input, take } = aDispatch({ mode: 'push', lifecycle: 'recording' });
    const press = dispatch.createHotkeyCallback();
    const hold = (milliseconds: number) => {
      press('F8', 'down');
      vi.advanceTimersByTime(milliseconds);
      press('F8', 'up');
      return take();
    };
    expect(hold(50)).toEqual(['capture target', 'cancel placement', 'show', ['onToggleDictation']]);
    input.change({ lifecycle: 'processing' });
    press('F8', 'down');
    vi.advanceTimersByTime(200);
    input.change({ lifecycle: 'recording' });
    press('F8', 'up');
    take();
    expect(hold(200)).toEqual([PREPARE, 'show at the cursor', ...START, ['onStopDictation']]);
  });

  test('is the only one that ends its dictation', () => {
    const { dispatch, take } = aDispatch({ mode: 'push', platform: 'win32' });
    dispatch.startPushToTalk('F8');
    vi.advanceTimersByTime(200);
    dispatch.startPushToTalk('F9');
    dispatch.releasePushToTalk('F9');
    expect(take()).toEqual([PREPARE, 'show at the cursor', ...START]);
    dispatch.releasePushToTalk('F8');
    expect(take()).toEqual([['onStopDictation']]);
  });

  test('ends when other hotkeys come into force', () => {
    const { dispatch, take } = aDispatch({ mode: 'push' });
    dispatch.startPushToTalk('F8');
    vi.advanceTimersByTime(200);
    take();
    dispatch.resetPushToTalk();
    dispatch.releasePushToTalk('F8');
    expect(take()).toEqual([['onDictationForceStopped', { reason: 'reset' }], ['onStopDictation']]);
  });

  test('with modifiers ends on a Mac with the first modifier that is let go', () => {
    const { dispatch, take } = aDispatch({ mode: 'push', platform: 'darwin' });
    const press = dispatch.createHotkeyCallback();
    press('Control+Shift+Space');
    vi.advanceTimersByTime(200);
    press('Control+Shift+Space');
    dispatch.handleMacPushModifierUp('command');
    expect(take()).toEqual([PREPARE, 'capture target', 'show at the cursor', ...START]);
    dispatch.handleMacPushModifierUp('shift');
    expect(take()).toEqual([['onStopDictation']]);
  });
});

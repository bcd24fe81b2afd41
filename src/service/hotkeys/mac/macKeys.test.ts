/*
 * Emits the listener's events by hand and checks what MacKeys, a real PressDispatch and the hotkey
 * manager make of them. An event passes from MacKeys to the slots or the dispatch, and comes out
 * as messages in one shared push, which told() reads by name. The other results are the boxes of a
 * fake shell and the calls of the spied listener. The clock is faked, so a hold lasts exactly as
 * long as a test says.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ActivationMode } from '../../../shared/hotkeys/hotkeyClasses.ts';
import { silentLogger } from '../../../shared/logger.ts';
import { translate } from '../../core/i18nMain.ts';
import { InputState } from '../../windows/inputState.ts';
import { FakeShell, FakeWindow } from '../../windows/testing/fakeShell.ts';
import { PressDispatch } from '../dispatch/pressDispatch.ts';
import { aHotkeyManager } from '../testing/fakes.ts';
import { GlobeKeyManager } from './globeKeyManager.ts';
import { MacKeys } from './macKeys.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function aMac({ hotkey = 'GLOBE', mode = 'push' as ActivationMode } = {}) {
  const manager = aHotkeyManager({ platform: 'darwin' });
  const { hotkeys, push } = manager;
  const input = new InputState();
  const window = new FakeWindow(1, { path: '/' });
  const pill = {
    window,
    placement: { cancelPendingPlacement: () => undefined },
    showDictationPanel: () => undefined,
    hideAtRest: () => undefined,
  };
  const common = { push, input, logger: silentLogger, translate, controlPanel: () => window };
  const dispatch = new PressDispatch({
    ...common,
    platform: 'darwin',
    hotkeys,
    pill,
    agentPill: { available: false, showAgentDictationPill: () => undefined },
    captureTarget: async () => null,
    startManualMeeting: async () => undefined,
  });
  // No state file exists below this folder, so the recovery that MacKeys begins in its constructor
  // returns without launching a program.
  const listener = new GlobeKeyManager({ userData: '/nonexistent', logger: silentLogger });
  // The real start would look for the listener program and emit 'failed' when it finds none. The
  // stub also lets a test count the starts.
  const start = vi.spyOn(listener, 'start').mockImplementation(() => undefined);
  const configured = vi.spyOn(listener, 'setConfiguration');
  const { dialogs, boxes } = new FakeShell();
  const needs = { ...common, hotkeys, listener, dispatch, dialogs, isAccessibilityTrusted: () => false };
  const macKeys = new MacKeys(needs);
  await hotkeys.updateHotkey(hotkey, dispatch.createHotkeyCallback());
  await hotkeys.chooseActivationMode(mode);
  // Choosing the hotkey and the mode may push messages of its own. They are dropped here, because
  // the tests compare whole lists.
  push.sent.length = 0;
  // Reading empties the list, so each call gives only what has come since the one before.
  const told = () => push.sent.splice(0).map(([name]) => name);
  return { listener, input, told, start, configured, macKeys, boxes };
}
/**
 * The clock moves between the two events, so timers that are due within the hold run before the
 * release.
 */
const hold = (listener: GlobeKeyManager, hotkey: string, milliseconds: number) => {
  listener.emit('key-down', hotkey);
  vi.advanceTimersByTime(milliseconds);
  listener.emit('key-up', hotkey);
};
const DICTATION = ['onPrepareDictation', 'onStartDictation', 'onStopDictation'];

test('the Globe key is held to talk, and shown where a hotkey is chosen', async () => {
  const { listener, told } = await aMac();
  hold(listener, 'GLOBE', 200);
  expect(told()).toEqual([
    'onGlobeKeyPressed',
    DICTATION[0],
    DICTATION[1],
    'onGlobeKeyReleased',
    DICTATION[2],
  ]);
});

// The hotkey is saved as RightAlt while the listener says RightOption. The second press comes 200
// ms after the first release and does nothing; the third comes 600 ms after it (200 + 200 + 200)
// and dictates again.
test('a modifier alone is held to talk, whatever its other name, and not again while it may bounce', async () => {
  const { listener, told } = await aMac({ hotkey: 'RightAlt' });
  hold(listener, 'RightOption', 200);
  expect(told()).toEqual(DICTATION);
  vi.advanceTimersByTime(200);
  hold(listener, 'RightOption', 200);
  expect(told()).toEqual([]);
  vi.advanceTimersByTime(200);
  hold(listener, 'RightOption', 200);
  expect(told()).toEqual(DICTATION);
});

test('with another key the Globe key is a modifier, and what was heard is dropped', async () => {
  const { listener, told } = await aMac();
  listener.emit('key-down', 'GLOBE');
  vi.advanceTimersByTime(200);
  // Throws away the messages of the press, so that only the interruption and the release are
  // compared. The release still reaches the panel but brings no onStopDictation.
  told();
  listener.emit('globe-interrupted');
  listener.emit('key-up', 'GLOBE');
  expect(told()).toEqual(['onCancelDictationPreparation', 'onCancelHotkeyPressed', 'onGlobeKeyReleased']);
});

test('a side button of the mouse toggles', async () => {
  const { listener, told } = await aMac({ hotkey: 'MouseButton4', mode: 'tap' });
  hold(listener, 'MouseButton4', 50);
  expect(told()).toEqual(['onPrepareDictation', 'onToggleDictation']);
});

test('the listener starts once, and leaves the mouse alone while a hotkey is chosen', async () => {
  const { input, start, configured, macKeys, told } = await aMac({ hotkey: 'MouseButton4' });
  expect(configured).toHaveBeenLastCalledWith({ mouseButtons: ['MouseButton4'], suppressGlobeAction: false });
  await macKeys.startMacAccessibilityFeatures();
  // Capturing calls the start a second time, after the explicit call above. The flag in MacKeys
  // lets only the first one through.
  input.change({ capturingHotkey: true });
  expect(configured).toHaveBeenLastCalledWith({ mouseButtons: [], suppressGlobeAction: true });
  input.change({ capturingHotkey: false });
  expect(configured).toHaveBeenLastCalledWith({ mouseButtons: ['MouseButton4'], suppressGlobeAction: false });
  // Runs the check that was put off by 3000 ms at the start. The needs say that the permission is
  // missing, hence the one message at the end.
  vi.advanceTimersByTime(3000);
  expect(start).toHaveBeenCalledOnce();
  expect(told()).toEqual(['onAccessibilityMissing']);
});

test('the user is told once why the keys do nothing', async () => {
  const { listener, boxes } = await aMac();
  listener.emit('failed', new Error('It is broken.'));
  // Has another text than the first, so the single box below also shows which of the two errors
  // was told.
  listener.emit('failed', new Error('It is broken again.'));
  expect(boxes).toEqual([
    {
      kind: 'warning',
      title: 'Globe Shortcut Unavailable',
      message: 'Orvane could not activate the Globe key shortcut.',
      detail: `It is broken.

The Globe key shortcut will remain disabled; existing keyboard shortcuts continue to work.

Try reinstalling Orvane or contact support if the issue persists.`,
    },
  ]);
});

/*
 * Tests when the cancel hotkey is held and what a press of it ends. A fake service records the
 * calls to the bridge and sends the push, while the session and assistant functions write what
 * they end into one list. Each test mounts the hook at rest and then rerenders it with another
 * activity.
 */
import { renderHook } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { fakeService } from '../../../bridge/testing/fakeService.ts';
import { useCancelKeys } from './useCancelKeys.ts';

type Options = Parameters<typeof useCancelKeys>[0];

const AT_REST = {
  isRecording: false,
  isPreparing: false,
  isProcessing: false,
  isAssistantVoice: false,
  isObeying: false,
};

function mount() {
  const service = fakeService({
    registerCancelHotkey: (hotkey) => ({ success: true, hotkey }),
    unregisterCancelHotkey: () => ({ success: true }),
  });
  onTestFinished(service.stop);
  const ended: string[] = [];
  const optionsOf = (activity: Partial<typeof AT_REST>, thinksUnseen = false): Options => ({
    session: {
      ...AT_REST,
      ...activity,
      // push returns the new length, so one expression notes the name and yields true.
      cancelRecording: () => ended.push('recording') > 0,
      cancelProcessing: (which) => ended.push(which ?? 'processing') > 0,
    },
    assistant: {
      mounted: thinksUnseen,
      thinksUnseen,
      lifecycle: { handleEscape: () => void ended.push('answer') } as Options['assistant']['lifecycle'],
    },
    menuOpen: false,
    closeMenu: () => undefined,
  });
  const { rerender } = renderHook(useCancelKeys, { initialProps: optionsOf({}) });
  // splice(0) empties the record, so each call tells only what came since the last one.
  const keys = () => service.calls.splice(0).map(([member]) => member);
  return {
    show: (...state: Parameters<typeof optionsOf>) => rerender(optionsOf(...state)),
    keys,
    async pressElsewhere() {
      service.push('onCancelHotkeyPressed');
      await vi.waitFor(() => expect(ended).not.toEqual([]));
      return ended.splice(0);
    },
  };
}

it('frees a key that the page before this one has left behind, and takes it as long as it ends something', () => {
  const { show, keys } = mount();
  expect(keys()).toEqual(['unregisterCancelHotkey']);
  show({ isPreparing: true });
  show({ isRecording: true });
  // One registration for two changes: preparing and recording can both be cancelled, so the
  // effect's dependency stays true and it doesn't run again.
  expect(keys()).toEqual(['registerCancelHotkey']);
  // Processing a plain dictation doesn't hold the key; only processing a command does.
  show({ isProcessing: true });
  expect(keys()).toEqual(['unregisterCancelHotkey']);
});

// In the last case the key has nothing of its own left to end, so the hook falls back to
// cancelProcessing('last'), and that argument is what gets noted.
it.each<[string, Partial<typeof AT_REST>, boolean, string]>([
  ['a microphone that opens', { isPreparing: true }, false, 'recording'],
  ['a recording, though the assistant thinks', { isRecording: true }, true, 'recording'],
  ['a command in the making', { isProcessing: true, isAssistantVoice: true }, false, 'processing'],
  ['a dictation that was a command', { isProcessing: true, isObeying: true }, false, 'processing'],
  ['a command that thinks unseen', {}, true, 'answer'],
  ['a dictation whose key was let go a moment later', { isProcessing: true }, false, 'last'],
])('ends %s from every program', async (_what, activity, thinksUnseen, ended) => {
  const { show, pressElsewhere } = mount();
  show(activity, thinksUnseen);
  expect(await pressElsewhere()).toEqual([ended]);
});

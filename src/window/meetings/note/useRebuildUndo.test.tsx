import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { MeetingReprocessState } from '../../../shared/bridge/postMeetingRecords.ts';
import { madeNote } from '../../../shared/notes/testing/madeNote.ts';
import { fakeService } from '../../bridge/testing/fakeService.ts';
import '../../settings/index.ts';
import { ToastProvider } from '../../ui/kit/toasts/index.ts';
import { useRebuildUndo } from './useRebuildUndo.ts';

test('a rebuild can be taken back to what stood when it began, but not once the note has recorded on', async () => {
  const asked = vi.fn(() => ({ success: true }));
  onTestFinished(fakeService({ updateNote: asked }).stop);
  const show = (transcript: string, state: MeetingReprocessState = 'done', isRecording = false) => ({
    transcript,
    state,
    isRecording,
  });
  const { result, rerender } = renderHook(
    ({ transcript, state, isRecording }) =>
      useRebuildUndo(madeNote({ id: 1, transcript }), { state }, isRecording),
    { initialProps: show('Old.'), wrapper: ToastProvider },
  );
  act(() => result.current.remember());
  rerender(show('Old.', 'queued'));
  rerender(show('Dana: Old.', 'queued'));
  rerender(show('Dana: Old.', 'running'));
  rerender(show('Rebuilt.'));
  await act(() => result.current.undo?.());
  expect(asked).toHaveBeenCalledWith(1, { transcript: 'Dana: Old.' });

  act(() => result.current.remember());
  rerender(show('Rebuilt anew.'));
  expect(result.current.undo).not.toBeNull();
  rerender(show('Rebuilt anew.', 'done', true));
  rerender(show('Rebuilt anew. And more.'));
  expect(result.current.undo).toBeNull();
});

import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { madeNote } from '../../../shared/notes/testing/madeNote.ts';
import '../../settings/index.ts';
import { ToastProvider } from '../../ui/kit/toasts/index.ts';
import { useRebuildUndo } from './useRebuildUndo.ts';

test('a rebuild can be taken back, but not once the note has recorded on', () => {
  const show = (transcript: string, isRecording = false) => ({ transcript, isRecording });
  const { result, rerender } = renderHook(
    ({ transcript, isRecording }) =>
      useRebuildUndo(madeNote({ id: 1, transcript }), { state: 'done' }, isRecording),
    { initialProps: show('Old.'), wrapper: ToastProvider },
  );
  act(() => result.current.remember());
  rerender(show('Rebuilt.'));
  expect(result.current.undo).not.toBeNull();
  rerender(show('Rebuilt.', true));
  rerender(show('Rebuilt. And more.'));
  expect(result.current.undo).toBeNull();
});

import { renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { useNoteTabs } from './useNoteTabs.ts';

it('leaves the user in his text when the sound of a recording turns up late', () => {
  const note = {
    isMeeting: false,
    hasTranscript: false,
    hasSummary: false,
    hasAudio: true,
    isRecording: true,
  };
  const { result: tabs, rerender } = renderHook((contents: typeof note) => useNoteTabs(1, contents, 'idle'), {
    initialProps: note,
  });
  expect(tabs.current.active).toBe('transcript');
  rerender({ ...note, isRecording: false, hasAudio: false });
  expect(tabs.current).toMatchObject({ available: null, active: 'notes' });
  rerender({ ...note, isRecording: false });
  expect(tabs.current).toMatchObject({ available: { transcript: true }, active: 'notes' });
});

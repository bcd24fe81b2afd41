/*
 * Checks that a pending question about switching recordings survives unrelated changes of the
 * recording state, and that it is answered with false and taken off the screen as soon as the
 * recording ends.
 */
import { expect, test } from 'vitest';
import { setMeetingRecordingState } from './meetingRecordingState.ts';
import { askToSwitchRecording, useRecordingSwitch } from './recordingSwitch.ts';

test('the question whether the running recording shall end goes with that recording', async () => {
  setMeetingRecordingState({ isRecording: true });
  const answer = askToSwitchRecording({ running: { noteId: 1 }, next: { noteId: 2 } });
  setMeetingRecordingState({ micPartial: 'And' });
  expect(useRecordingSwitch.getState().question).not.toBeNull();
  setMeetingRecordingState({ isRecording: false });
  expect([await answer, useRecordingSwitch.getState().question]).toEqual([false, null]);
});

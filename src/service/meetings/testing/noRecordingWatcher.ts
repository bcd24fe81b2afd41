/*
 * Stands in for the recording watcher where a test does not need one: it ignores notices, triggers
 * nothing and takes meetings as sure.
 */
import type { RecordingWatcher } from '../recordingWatcher.ts';

const nothing = () => undefined;

export const NO_RECORDING_WATCHER: RecordingWatcher = {
  setUserRecording: nothing,
  consumeRecordingTrigger: () => null,
  beginRecordingSession: nothing,
  setRecordingSystemAudioAvailable: nothing,
  recordMeetingAudioChunk: nothing,
  isDictationPrivate: () => false,
  isMeetingSure: () => true,
  computerSlept: nothing,
  endRecordingSession: () => null,
};

// The one recording into a note that a window can run. Views that only read it import `meetingRecordingState`.
import { bridge } from '../../bridge/index.ts';
import { showConsentCard } from '../../notes/consentHelperStore.ts';
import { useSettingsStore } from '../../settings/index.ts';
import { pageDevices } from '../capture/meetingDevices.ts';
import { ensureMeetingConsent } from './meetingConsentGate.ts';
import { createMeetingRecorder } from './meetingRecorder.ts';
import { setMeetingRecordingState } from './meetingRecordingState.ts';
import { hearerOfMeetings } from './noteRecordingOptions.ts';
import { askToSwitchRecording } from './recordingSwitch.ts';

export { holdMicrophoneForScreenReader } from '../capture/meetingDevices.ts';
export { prewarmMeetingPcmWorklet } from '../capture/pcmPipeline.ts';
export {
  type StartRecordingArgs,
  useMeetingRecordingStore,
} from './meetingRecordingState.ts';
export {
  setSessionDiarizationEnabled,
  setSessionExpectedCount,
} from './sessionSpeakerConfig.ts';

const { recordOn, ...recorder } = createMeetingRecorder({
  devices: pageDevices,
  ensureConsent: ensureMeetingConsent,
  showConsentCard,
  askToSwitch: askToSwitchRecording,
});

export const {
  startRecording,
  stopMeetingRecording,
  getActiveMeetingSessionId,
  getMeetingMicAnalyser,
  onRecordingFinalized,
} = recorder;

bridge.onMeetingDiarizationComplete(({ sessionId }) =>
  setMeetingRecordingState(({ diarizationSessionId }) =>
    sessionId === diarizationSessionId ? { diarizationSessionId: null } : {},
  ),
);
// Who has it heard elsewhere from now on may not want another word of this meeting to go to the former place
useSettingsStore.subscribe((now, before) => {
  const sessionId = recorder.getActiveMeetingSessionId();
  if (sessionId && hearerOfMeetings(now) !== hearerOfMeetings(before))
    void recordOn(sessionId, { hearsOn: true });
});
bridge.onMeetingBreakOver(({ sessionId }) => void recordOn(sessionId));

import type { RecordingError } from '../types.ts';

/** The spoken command is delivered as it was dictated. */
export const agentReasoningFailed: RecordingError = {
  code: 'AGENT_REASONING_FAILED',
  titleKey: 'hooks.audioRecording.errorTitles.agentUnavailable',
  messageKey: 'hooks.audioRecording.errorDescriptions.agentReasoningFailed',
};

/** The command did run, without its picture of the screen. */
export const screenContextSkipped: RecordingError = {
  code: 'SCREEN_CONTEXT_SKIPPED',
  titleKey: 'hooks.audioRecording.errorTitles.screenContextSkipped',
  messageKey: 'hooks.audioRecording.errorDescriptions.screenContextSkipped',
  variant: 'default',
};

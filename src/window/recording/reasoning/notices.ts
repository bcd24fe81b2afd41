import type { RecordingError } from '../types.ts';

/** The spoken command is delivered as it was dictated. */
export const agentReasoningFailed: RecordingError = {
  code: 'AGENT_REASONING_FAILED',
  titleKey: 'hooks.audioRecording.errorTitles.agentUnavailable',
  messageKey: 'hooks.audioRecording.errorDescriptions.agentReasoningFailed',
};

/** An order by name was written down. */
export const agentMissing: RecordingError = {
  code: 'AGENT_MISSING',
  titleKey: 'hooks.audioRecording.errorTitles.agentUnavailable',
  messageKey: 'notes.actions.errors.noModel',
  variant: 'default',
};

/** The command did run, without its picture of the screen. */
export const screenContextSkipped: RecordingError = {
  code: 'SCREEN_CONTEXT_SKIPPED',
  titleKey: 'hooks.audioRecording.errorTitles.screenContextSkipped',
  messageKey: 'hooks.audioRecording.errorDescriptions.screenContextSkipped',
  variant: 'default',
};

import type { Translate } from '../../../shared/translate.ts';
import type { RecordingError } from '../types.ts';

const titleKeys: Readonly<Record<string, string>> = {
  AUTH_EXPIRED: 'hooks.audioRecording.errorTitles.sessionExpired',
  AUTH_REQUIRED: 'hooks.audioRecording.errorTitles.sessionExpired',
  OFFLINE: 'hooks.audioRecording.errorTitles.offline',
  AGENT_REASONING_FAILED: 'hooks.audioRecording.errorTitles.agentUnavailable',
  SCREEN_CONTEXT_SKIPPED: 'hooks.audioRecording.errorTitles.screenContextSkipped',
  PROVIDER_RATE_LIMITED: 'hooks.audioRecording.errorTitles.providerRateLimited',
};

export function getRecordingErrorTitle({ code = '', title }: RecordingError, t: Translate): string {
  if (code.startsWith('SELECTION_EDIT_')) return t('hooks.audioRecording.selectionEditing.notAppliedTitle');
  if (code === 'NETWORK_ERROR') return t(title);
  const key = titleKeys[code];
  return key ? t(key) : title;
}

export const getRecordingErrorDescription = (error: RecordingError, t: Translate): string =>
  error.messageKey ? t(error.messageKey) : (error.description ?? '');

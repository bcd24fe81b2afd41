import type { Translate } from '../../../shared/translate.ts';
import type { RecordingError } from '../types.ts';

const TITLE_KEYS = new Map([
  ['AUTH_EXPIRED', 'hooks.audioRecording.errorTitles.sessionExpired'],
  ['AUTH_REQUIRED', 'hooks.audioRecording.errorTitles.sessionExpired'],
  ['OFFLINE', 'hooks.audioRecording.errorTitles.offline'],
  ['NETWORK_ERROR', 'streaming.errors.cloudUnreachable.title'],
  ['PROVIDER_RATE_LIMITED', 'hooks.audioRecording.errorTitles.providerRateLimited'],
]);

const MESSAGE_KEYS = new Map([
  ['API_KEY_MISSING', 'hooks.audioRecording.errorDescriptions.providerKeyMissing'],
  ['INVALID_KEY', 'hooks.audioRecording.errorDescriptions.providerKeyRejected'],
  ['PROVIDER_RATE_LIMITED', 'hooks.audioRecording.errorDescriptions.providerRateLimited'],
  ['SERVER_ERROR', 'hooks.audioRecording.errorDescriptions.providerDown'],
  ['STREAMING_ONLY_PROVIDER', 'hooks.audioRecording.errorDescriptions.streamingOnlyProvider'],
  ['CUSTOM_ENDPOINT_INVALID', 'hooks.audioRecording.errorDescriptions.customEndpointInvalid'],
  ['NETWORK_ERROR', 'streaming.errors.cloudUnreachable.generic'],
  ['INTERRUPTED', 'hooks.audioRecording.errorDescriptions.interrupted'],
]);

export function getRecordingErrorTitle({ code = '', titleKey }: RecordingError, t: Translate): string {
  if (code.startsWith('SELECTION_EDIT_')) return t('hooks.audioRecording.selectionEditing.notAppliedTitle');
  return t(TITLE_KEYS.get(code) ?? titleKey);
}

/** Also for a failure that the history has kept. A provider's refusal is mostly JSON, so its code speaks for it. */
export function getRecordingErrorDescription(
  { code = '', messageKey, reason = '' }: Omit<RecordingError, 'titleKey'>,
  t: Translate,
): string {
  const key = messageKey || MESSAGE_KEYS.get(code);
  return key ? t(key, { reason }) : reason;
}

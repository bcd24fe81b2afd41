import { fieldsOf, parseJson, textOf } from '../../../shared/looseJson.ts';
import { refusalSentence } from '../../../shared/reasoning/replyErrors.ts';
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

/** Our own reasons travel and are stored in English, so they are known by their words. The first that fits counts. */
const OWN_REASONS = Object.entries({
  fallbackFailed: /^(?<first>.+)\. OpenAI fallback also failed: (?<second>.+)$/s,
  engineFailed: /^(?<name>Local Whisper|Parakeet) failed: (?<reason>.+)$/s,
  ffmpegMissing: /^FFmpeg is missing\./,
  conversionFailed: /^Audio conversion failed\./,
  binaryMissing: /^(?<name>\w+) binary is missing\./,
  modelMissing: /^(?<name>\w+) model "(?<model>.+)" not downloaded\./,
  noAudio: /^No audio detected$/,
  noText: /^No text transcribed - audio/,
  emptyResponse: /^No text transcribed - (?<name>.+) response was empty$/,
  noEngine: /^No transcription engine available$/,
  audioMissing: /^Audio file not found$/,
  deleted: /^The dictation was deleted in the meantime$/,
  unreachable: /^(fetch failed|Failed to fetch)$/,
});

/** Troubles whose details help nobody. A local server may have died, hang or not have started. */
const IN_OTHER_WORDS: ReadonlyArray<readonly [RegExp, key: string]> = [
  [/^(whisper-server|parakeet-ws) /, 'models.errors.stopped'],
  [/^Connection lost \(code: \d+\)$/, 'streaming.errors.cloudUnreachable.generic'],
  [/no space left on device/i, 'hooks.modelDownload.errors.diskFull'],
];

/** Some speech providers have a place for their words that no language model's provider has. */
const unwrapRefusals = (reason: string): string =>
  reason.replace(/(?:[\w-]+ )?API Error: \d+ (\{.*\})/s, (refusal, json) => {
    const payload = parseJson(json);
    const { detail, err_msg } = fieldsOf(payload);
    return refusalSentence(payload) || textOf(fieldsOf(detail).message) || textOf(err_msg) || refusal;
  });

/** A provider's own words stand as they are. */
export function translateReason(reason: string, t: Translate): string {
  const [, key] = IN_OTHER_WORDS.find(([words]) => words.test(reason)) ?? [];
  if (key) return t(key);
  const [name, pattern] = OWN_REASONS.find(([, words]) => words.test(reason)) ?? [];
  if (!pattern) return unwrapRefusals(reason);
  const parts = Object.entries(pattern.exec(reason)?.groups ?? {});
  const values = Object.fromEntries(parts.map(([part, text]) => [part, translateReason(text, t)]));
  return t(`hooks.audioRecording.reasons.${name}`, values);
}

export function getRecordingErrorTitle({ code = '', titleKey }: RecordingError, t: Translate): string {
  if (code.startsWith('SELECTION_EDIT_')) return t('hooks.audioRecording.selectionEditing.notAppliedTitle');
  return t(TITLE_KEYS.get(code) ?? titleKey);
}

/** Also for a failure that the history has kept. Its code speaks for it where it has one. */
export function getRecordingErrorDescription(
  { code = '', messageKey, reason = '' }: Omit<RecordingError, 'titleKey'>,
  t: Translate,
): string {
  const key = messageKey || MESSAGE_KEYS.get(code);
  return key ? t(key, { reason }) : translateReason(reason, t);
}

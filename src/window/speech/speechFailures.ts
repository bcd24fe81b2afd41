import type { ErrorDetails, Failure } from '../../shared/codedError.ts';
import { fieldsOf, parseJson, textOf } from '../../shared/looseJson.ts';
import { refusalSentence } from '../../shared/reasoning/replyErrors.ts';

interface Texts {
  /** Above a dictation's notice, in place of the usual title. */
  title?: string;
  text?: string;
  /** Where a file or an address was to become a note, in place of the text. */
  upload?: string;
}

/** What a code says where its failure brings no text of its own. */
const TEXTS: Readonly<Record<string, Texts | undefined>> = {
  API_KEY_MISSING: { text: 'hooks.audioRecording.errorDescriptions.providerKeyMissing' },
  INVALID_KEY: { text: 'hooks.audioRecording.errorDescriptions.providerKeyRejected' },
  AUTH_EXPIRED: { title: 'hooks.audioRecording.errorTitles.sessionExpired' },
  AUTH_REQUIRED: { title: 'hooks.audioRecording.errorTitles.sessionExpired' },
  PROVIDER_RATE_LIMITED: {
    title: 'hooks.audioRecording.errorTitles.providerRateLimited',
    text: 'hooks.audioRecording.errorDescriptions.providerRateLimited',
  },
  PROVIDER_OUT_OF_CREDIT: {
    title: 'hooks.audioRecording.errorTitles.providerOutOfCredit',
    text: 'hooks.audioRecording.errorDescriptions.providerOutOfCredit',
  },
  SERVER_ERROR: { text: 'hooks.audioRecording.errorDescriptions.providerDown' },
  OFFLINE: { title: 'hooks.audioRecording.errorTitles.offline' },
  NETWORK_ERROR: {
    title: 'streaming.errors.cloudUnreachable.title',
    text: 'streaming.errors.cloudUnreachable.generic',
  },
  STREAMING_ONLY_PROVIDER: {
    text: 'hooks.audioRecording.errorDescriptions.streamingOnlyProvider',
    upload: 'notes.upload.streamingOnlyProvider',
  },
  CUSTOM_ENDPOINT_INVALID: {
    text: 'hooks.audioRecording.errorDescriptions.customEndpointInvalid',
    upload: 'notes.upload.customEndpointInvalid',
  },
  INTERRUPTED: { text: 'hooks.audioRecording.errorDescriptions.interrupted' },
  NO_SPEECH_DETECTED: {
    text: 'hooks.audioRecording.reasons.noAudio',
    upload: 'notes.upload.noSpeechDetected',
  },
  // Rows of earlier versions
  DICTIONARY_ECHO: { text: 'hooks.audioRecording.reasons.noAudio' },

  ENOENT: { upload: 'notes.upload.fileUnusable' },
  INVALID_UPLOAD: { upload: 'notes.upload.fileUnusable' },
  CHUNK_LOSS_EXCEEDED: { upload: 'notes.upload.chunkLossExceeded' },
  INVALID_URL: { upload: 'notes.upload.urlInvalid' },
  VIDEO_UNAVAILABLE: { upload: 'notes.upload.urlVideoUnavailable' },
  PLAYLIST_URL: { upload: 'notes.upload.urlPlaylistNotSupported' },
  CONTENT_TYPE_INVALID: { upload: 'notes.upload.urlContentTypeInvalid' },
  DOWNLOAD_FAILED: { upload: 'notes.upload.urlDownloadFailed' },
  FILE_TOO_LARGE: { upload: 'notes.upload.urlFileTooLarge' },
  YOUTUBE_BLOCKED: { upload: 'notes.upload.urlYoutubeBlocked' },
  SSRF_BLOCKED: { upload: 'notes.upload.urlDownloadFailed' },
  ENOTFOUND: { upload: 'notes.upload.urlDownloadFailed' },
  EAI_AGAIN: { upload: 'notes.upload.urlDownloadFailed' },
  ECONNREFUSED: { upload: 'notes.upload.urlDownloadFailed' },
  ECONNRESET: { upload: 'notes.upload.urlDownloadFailed' },
};

const textsOf = ({ code = '' }: ErrorDetails): Texts => TEXTS[code] ?? {};

export const titleOf = (failure: ErrorDetails): string | undefined =>
  failure.code?.startsWith('SELECTION_EDIT_')
    ? 'hooks.audioRecording.selectionEditing.notAppliedTitle'
    : textsOf(failure).title;

/** Some speech providers have a place for their words that no language model's provider has. */
const unwrapRefusals = (message: string): string =>
  message.replace(/(?:[\w-]+ )?API Error: \d+ (\{.*\})/s, (refusal, json) => {
    const payload = parseJson(json);
    const { detail, err_msg } = fieldsOf(payload);
    return refusalSentence(payload) || textOf(fieldsOf(detail).message) || textOf(err_msg) || refusal;
  });

/** Ready for `sayFailure`. A provider's own words stand as they are, without what they are wrapped in. */
export const explained = ({ message = '', messageKey, messageParams, code }: Partial<Failure>): Failure => ({
  message: unwrapRefusals(message),
  messageKey: messageKey || textsOf({ code }).text,
  messageParams,
});

/** The same for a file or an address that was to become a note. */
export const explainedInUpload = (failure: Partial<Failure>): Failure => {
  const { upload } = textsOf(failure);
  return upload && !failure.messageKey?.startsWith('notes.upload.')
    ? { message: failure.message ?? '', messageKey: upload }
    : explained(failure);
};

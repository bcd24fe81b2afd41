// The words for what can go wrong when a sound file becomes a note. Each names a text below `notes.upload`.

export const URL_IMPORT_ERROR_KEYS: Readonly<Record<string, string | undefined>> = {
  INVALID_URL: 'urlInvalid',
  VIDEO_UNAVAILABLE: 'urlVideoUnavailable',
  PLAYLIST_URL: 'urlPlaylistNotSupported',
  CONTENT_TYPE_INVALID: 'urlContentTypeInvalid',
  DOWNLOAD_FAILED: 'urlDownloadFailed',
  FILE_TOO_LARGE: 'urlFileTooLarge',
  YOUTUBE_BLOCKED: 'urlYoutubeBlocked',
  SSRF_BLOCKED: 'urlDownloadFailed',
  ENOTFOUND: 'urlDownloadFailed',
  EAI_AGAIN: 'urlDownloadFailed',
  ECONNREFUSED: 'urlDownloadFailed',
  ECONNRESET: 'urlDownloadFailed',
};

/** No further try can read such a file. */
export const isUnreadable = (error: string): boolean => error === 'noAudio' || error === 'fileUnusable';

const TRANSCRIPTION_ERROR_KEYS = new Map<unknown, string>([
  ['ENOENT', 'fileUnusable'],
  ['INVALID_UPLOAD', 'fileUnusable'],
  ['NO_SPEECH_DETECTED', 'noSpeechDetected'],
  ['CHUNK_LOSS_EXCEEDED', 'chunkLossExceeded'],
  ['CUSTOM_ENDPOINT_INVALID', 'customEndpointInvalid'],
  ['STREAMING_ONLY_PROVIDER', 'streamingOnlyProvider'],
]);

/** Takes a failed answer or an error. Without a key the caller shows the failure's own message. */
export const transcriptionErrorKey = (failure: unknown): string | undefined =>
  TRANSCRIPTION_ERROR_KEYS.get(Object(failure).code);

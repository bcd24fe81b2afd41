/*
 * Checks which translation key a failure code leads to, for a notice's title, a dictation and an
 * upload.
 */
import { expect, test } from 'vitest';
import { explained, explainedInUpload, titleOf } from './speechFailures.ts';

// The first code has no row of its own: its `SELECTION_EDIT_` prefix alone gives the title.
test.each([
  ['SELECTION_EDIT_TOO_LARGE', 'hooks.audioRecording.selectionEditing.notAppliedTitle'],
  ['NETWORK_ERROR', 'streaming.errors.cloudUnreachable.title'],
  ['AUTH_REQUIRED', 'hooks.audioRecording.errorTitles.sessionExpired'],
  ['SOMETHING_ELSE', undefined],
])('%s has the title %s', (code, title) => {
  expect(titleOf({ code })).toBe(title);
});

// An upload's text for the code replaces a failure's own key, unless that key already starts with
// `notes.upload.`. An empty key counts as none, so the code's text steps in.
test.each([
  [{ messageKey: 'own', code: 'STREAMING_ONLY_PROVIDER' }, 'own', 'notes.upload.streamingOnlyProvider'],
  [
    { messageKey: 'notes.upload.diskFull', code: 'DOWNLOAD_FAILED' },
    'notes.upload.diskFull',
    'notes.upload.diskFull',
  ],
  [
    { messageKey: '', code: 'INVALID_KEY' },
    'hooks.audioRecording.errorDescriptions.providerKeyRejected',
    'hooks.audioRecording.errorDescriptions.providerKeyRejected',
  ],
  [{ code: 'SOMETHING_ELSE' }, undefined, undefined],
])('%o has its text in a dictation and in an upload', (failure, text, uploadText) => {
  const told = { ...failure, message: 'as told' };
  expect(explained(told)).toMatchObject({ message: 'as told', messageKey: text });
  expect(explainedInUpload(told)).toMatchObject({ message: 'as told', messageKey: uploadText });
});

/*
 * Checks which transcription options come out of a user's settings: for a local model, streaming
 * providers, a provider that takes whole recordings, and a server of one's own.
 */
import { expect, it } from 'vitest';
import type { MeetingTranscriptionOptions } from '../../../shared/bridge/meetingRecords.ts';
import { type SettingsFields, useSettingsStore } from '../../settings/index.ts';
import { resolveNoteRecordingOptions } from './noteRecordingOptions.ts';

/**
 * Settings for a cloud provider; `more` comes last and can override the first two fields.
 */
const by = (provider: string, more: Partial<SettingsFields> = {}): Partial<SettingsFields> => ({
  meetingTranscriptionMode: 'providers',
  meetingCloudTranscriptionProvider: provider,
  ...more,
});

// Each row holds the name for the title, the changed settings and the expected options. The first
// also shows `pt-BR` shortened to `pt`, the second an unknown model replaced by `nova-3`.
it.each<[string, Partial<SettingsFields>, MeetingTranscriptionOptions]>([
  [
    'a model on this computer',
    { meetingWhisperModel: 'small', preferredLanguage: 'pt-BR' },
    { provider: 'local', localProvider: 'whisper', localModel: 'small', language: 'pt' },
  ],
  [
    'a provider that streams, whatever model was chosen for it',
    by('deepgram', { meetingCloudTranscriptionModel: 'gone' }),
    { provider: 'deepgram-realtime', model: 'nova-3', mode: 'byok' },
  ],
  [
    'Corti',
    by('corti', { cortiTenant: 'clinic', customDictionary: ['Orvane'] }),
    {
      provider: 'corti-realtime',
      model: 'corti-transcribe',
      mode: 'byok',
      environment: 'us',
      tenant: 'clinic',
      keyterms: ['Orvane'],
    },
  ],
  [
    'a provider that takes recordings',
    by('groq'),
    {
      provider: 'in-pieces',
      recordings: expect.objectContaining({ provider: 'groq', model: 'whisper-large-v3' }),
    },
  ],
  [
    'a server',
    { meetingTranscriptionMode: 'self-hosted', remoteTranscriptionUrl: 'http://nas' },
    {
      provider: 'in-pieces',
      recordings: expect.objectContaining({
        transcriptionMode: 'self-hosted',
        remoteTranscriptionUrl: 'http://nas',
      }),
    },
  ],
])('has a meeting heard by %s', (_who, change, options) => {
  const settings = { ...useSettingsStore.getInitialState(), ...change };
  // `toEqual` treats a key that holds `undefined` like a missing one, so rows may leave out
  // `language`.
  expect(resolveNoteRecordingOptions(settings)).toEqual(options);
});

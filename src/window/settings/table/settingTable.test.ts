import { expect, test } from 'vitest';
import { START_SETTINGS } from '../../../shared/config/startSettings.ts';
import { loadSettings, type StoredSettings } from './index.ts';

const load = (entries: Readonly<Record<string, string>>) => loadSettings((key) => entries[key] ?? null);

test.each<[string, Record<string, string>, Partial<StoredSettings>]>([
  [
    'a first start runs everything on this computer, and knows what the service goes by',
    {},
    { useLocalWhisper: true, cleanupMode: 'local', ...START_SETTINGS },
  ],
  [
    'a flag leaves its default only for the opposite word',
    { autoPasteEnabled: 'yes', audioCuesEnabled: '', startMinimized: 'TRUE' },
    { autoPasteEnabled: true, audioCuesEnabled: true, startMinimized: false },
  ],
  ['a whole number ends where its digits end', { audioRetentionDays: '12.7' }, { audioRetentionDays: 12 }],
  [
    'a number that is none gives the default',
    { audioRetentionDays: 'abc', speakerAutoApplyThreshold: '' },
    { audioRetentionDays: 30, speakerAutoApplyThreshold: 0.75 },
  ],
  ['zero is a value', { speakerAutoApplyThreshold: '0' }, { speakerAutoApplyThreshold: 0 }],
  [
    'a real number keeps its fraction',
    { speakerAutoApplyThreshold: '0.8' },
    { speakerAutoApplyThreshold: 0.8 },
  ],
  [
    'a number beyond its limits is brought back',
    { whisperVadMinSpeechDurationMs: '10', whisperVadSpeechPadMs: '251.6', micWarmHoldSeconds: '30' },
    { whisperVadMinSpeechDurationMs: 50, whisperVadSpeechPadMs: 252, micWarmHoldSeconds: 0 },
  ],
  [
    'an unknown choice gives the usual one',
    { theme: 'sepia', activationMode: 'hold' },
    { theme: 'auto', activationMode: 'tap' },
  ],
  [
    'broken or misplaced JSON is as good as none',
    { customDictionary: '["a",', snippets: '{}', transcriptionModelByProvider: '[]' },
    { customDictionary: [], snippets: [], transcriptionModelByProvider: {} },
  ],
  [
    'one bad entry of a list does not spoil the others',
    { customDictionary: '["Ada",null,7]', gcalAccounts: '[{"email":"a@b.c"},{}]' },
    {
      customDictionary: ['Ada'],
      gcalAccounts: [{ email: 'a@b.c' }],
    },
  ],
  [
    'the local engine follows the mode unless it was chosen itself',
    {
      transcriptionMode: 'providers',
      meetingTranscriptionMode: 'enterprise',
      meetingUseLocalWhisper: 'false',
    },
    {
      useLocalWhisper: false,
      meetingTranscriptionMode: 'local',
      meetingUseLocalWhisper: false,
      uploadUseLocalWhisper: true,
    },
  ],
  [
    'meetings and uploads start with the engine family of dictation',
    { localTranscriptionProvider: 'nvidia', uploadLocalTranscriptionProvider: 'other' },
    { meetingLocalTranscriptionProvider: 'nvidia', uploadLocalTranscriptionProvider: 'whisper' },
  ],
  [
    'notes run where the clean-up runs',
    { cleanupMode: 'self-hosted' },
    { noteFormattingMode: 'self-hosted' },
  ],
  [
    'chats that already used providers keep theirs',
    { chatAgentMode: 'providers' },
    { chatAgentProvider: 'groq', chatAgentModel: 'openai/gpt-oss-120b' },
  ],
  ['local chats have no provider', { chatAgentMode: 'local' }, { chatAgentProvider: '', chatAgentModel: '' }],
  [
    'the one language of older versions is the first target',
    { translationTargetLanguage: 'de' },
    { translationTargets: ['de'] },
  ],
  ['a language tag becomes an interface language', { uiLanguage: 'pt_BR' }, { uiLanguage: 'pt' }],
])('%s', (_name, entries, expected) => {
  expect(load(entries)).toMatchObject(expected);
});

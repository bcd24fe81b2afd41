/*
 * Runs the whole chain of migrations over a localStorage filled from a plain object and compares
 * what is left in it. Flags among the starting entries switch single steps off, which lets a test
 * begin in the middle of the chain. Withdrawal messages are kept outside the storage, so the tests
 * that cause them also take them.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { takeWithdrawals } from '../withdrawals.ts';
import { migrateStorage } from './migrateStorage.ts';

const log = { info: vi.fn(), warn: vi.fn() };
// The log is shared by all tests, so its calls are forgotten before each one.
beforeEach(() => void vi.clearAllMocks());

/**
 * Empties the storage first and answers a plain copy, so a result can be fed into the next call as
 * its starting entries.
 */
function migrate(entries: Readonly<Record<string, string>>): Record<string, string> {
  localStorage.clear();
  for (const [key, stored] of Object.entries(entries)) localStorage.setItem(key, stored);
  migrateStorage(localStorage, log);
  return { ...localStorage };
}

test('a fresh home has nothing to migrate, whatever was prepared for it', () => {
  // No older name or flag is among these, and the speech provider comes with a mode. Without
  // transcriptionMode the same provider would mark the storage as older.
  const prepared = {
    transcriptionMode: 'providers',
    cloudTranscriptionProvider: 'groq',
    chatAgentMode: 'providers',
    chatAgentModel: 'own',
  };
  const first = migrate(prepared);
  // The flags are written without their steps having run. '_dictationAgentSeeded' is '1' and not
  // 'key-pending', so the chat's model was not copied to the assistant. The microphone mode is new
  // because that step has no flag.
  expect(first).toEqual({
    ...prepared,
    microphoneSelectionMode: 'system',
    meetingFollowsTranscription: 'false',
    meetingFollowsReasoning: 'false',
    uploadTranscriptionMigrated: 'true',
    _providerSettingsMigrated: '1',
    _agentModeMigrated: '1',
    _promptsMigrated: '1',
    _llmScopeKeysMigrated: '1',
    _dictationAgentSeeded: '1',
    _retiredOpenAiModelsMigrated: '1',
    _retiredAnthropicModelsMigrated: '1',
    _retiredGroqModelsMigrated2: '1',
    _retiredTinfoilModelsMigrated2: '1',
    _retiredOpenAiSpeechModelsMigrated: '1',
  });
  log.info.mockClear();
  // A second start on the result of the first must change nothing and log nothing.
  expect(migrate(first)).toEqual(first);
  expect(log.info).not.toHaveBeenCalled();
});

// Each row holds a name, the entries before and the entries expected after; undefined means that
// the entry must be absent. Several rows need more than one step: with useLocalWhisper 'false',
// deriveModes first arrives at 'local', and repairRouting then turns the flag to 'true'.
test.each<[string, Record<string, string>, Record<string, string | undefined>]>([
  [
    "a custom provider on the user's own key is a server of the user's",
    {
      cloudTranscriptionProvider: 'custom',
      cloudTranscriptionMode: 'byok',
      cloudTranscriptionBaseUrl: 'https://speech.example',
    },
    {
      transcriptionMode: 'self-hosted',
      meetingTranscriptionMode: 'self-hosted',
      remoteTranscriptionType: 'openai-compatible',
      remoteTranscriptionUrl: 'https://speech.example',
    },
  ],
  [
    'dictation that was paid for otherwise goes on here',
    { useLocalWhisper: 'false' },
    { transcriptionMode: 'local', useLocalWhisper: 'true' },
  ],
  [
    'the chosen microphone stays chosen',
    { selectedMicDeviceId: 'headset', preferredLanguage: 'zh' },
    { microphoneSelectionMode: 'specific', preferredLanguage: 'zh-CN' },
  ],
  [
    'one prompt becomes two, but not over the words of the user',
    { customUnifiedPrompt: '"Old"', agentSystemPrompt: 'Chat', 'customPrompt.cleanup': 'Mine' },
    {
      'customPrompt.cleanup': 'Mine',
      'customPrompt.dictationAgent': 'Old',
      'customPrompt.chatAgent': 'Chat',
      customUnifiedPrompt: undefined,
    },
  ],
  [
    'a renamed setting gives way to one that has the new name already',
    { reasoningModel: 'old', cleanupModel: 'new', remoteAgentUrl: 'http://lan' },
    { cleanupModel: 'new', reasoningModel: undefined, chatAgentRemoteUrl: 'http://lan' },
  ],
  [
    'an assistant with a model of its own keeps it',
    { dictationAgentModel: 'own', agentModel: 'chat' },
    { dictationAgentModel: 'own', dictationAgentMode: undefined, _dictationAgentSeeded: '1' },
  ],
  [
    'a meeting on the local engine runs here',
    {
      meetingFollowsTranscription: 'false',
      meetingUseLocalWhisper: 'true',
      meetingTranscriptionMode: 'providers',
    },
    { meetingTranscriptionMode: 'local' },
  ],
])('%s', (_name, before, after) => {
  const entries = migrate(before);
  // Only the keys named in the row are compared, so flags and other entries that the chain writes
  // do not matter.
  expect(Object.fromEntries(Object.keys(after).map((key) => [key, entries[key]]))).toEqual(after);
});

test('withdrawn models are replaced once, and the user hears once of each', () => {
  // The two flags skip the deriving of modes and the renaming, so the entries below reach the
  // sweep as written. The note model has the name of a groq model but belongs to openai, and has
  // to stay.
  const before = {
    _providerSettingsMigrated: '1',
    _llmScopeKeysMigrated: '1',
    cleanupMode: 'providers',
    cleanupProvider: 'tinfoil',
    cleanupModel: 'kimi-k2-6',
    translationProvider: 'tinfoil',
    translationModel: 'kimi-k2-6',
    chatAgentMode: 'local',
    chatAgentProvider: 'groq',
    chatAgentModel: 'llama-3.1-8b-instant',
    noteFormattingProvider: 'openai',
    noteFormattingModel: 'llama-3.1-8b-instant',
    tinfoilModels: '{"models":[{"id":"kimi-k2-6","name":"Kimi K2.6"}],"fetchedAt":1}',
  };
  const after = migrate(before);
  expect(after).toMatchObject({
    cleanupModel: 'kimi-k3',
    translationModel: 'kimi-k3',
    chatAgentModel: 'openai/gpt-oss-20b',
    noteFormattingModel: 'llama-3.1-8b-instant',
  });
  // Cleanup and translation lost the same model, which makes one message. The chat's model changed
  // too, but the chat is in local mode and nothing is said of it.
  expect(takeWithdrawals()).toEqual([{ provider: 'Tinfoil', from: 'Kimi K2.6', to: 'kimi-k3' }]);
  // Taking the messages empties the list.
  expect(takeWithdrawals()).toEqual([]);
  // The flags of the first run are among these entries, so a model chosen afterwards is left
  // alone.
  expect(migrate({ ...after, chatAgentModel: 'qwen/qwen3-32b' }).chatAgentModel).toBe('qwen/qwen3-32b');
});

test("OpenAI's speech models give way to one for live sound and one for files", () => {
  // With these flags nothing is copied from dictation to meetings or uploads, and each job starts
  // from its own model.
  const after = migrate({
    _providerSettingsMigrated: '1',
    meetingFollowsTranscription: 'false',
    uploadTranscriptionMigrated: 'true',
    transcriptionMode: 'providers',
    cloudTranscriptionModel: 'gpt-4o-mini-transcribe',
    meetingTranscriptionMode: 'local',
    meetingCloudTranscriptionModel: 'gpt-4o-transcribe',
    uploadTranscriptionMode: 'providers',
    uploadCloudTranscriptionModel: 'gpt-4o-transcribe',
    uploadDiarizationEnabled: 'true',
    transcriptionModelByProvider: '{"dictation:openai":"whisper-1","meeting:custom":"whisper-1"}',
  });
  // Dictation and meetings get the live model, uploads the one for files. Of the remembered models
  // only the openai one changes; 'whisper-1' under 'custom' stays.
  expect(after).toMatchObject({
    cloudTranscriptionModel: 'gpt-live-transcribe',
    meetingCloudTranscriptionModel: 'gpt-live-transcribe',
    uploadCloudTranscriptionModel: 'gpt-transcribe',
    transcriptionModelByProvider: '{"dictation:openai":"gpt-transcribe","meeting:custom":"whisper-1"}',
  });
  // The meeting's model is replaced without a message, as meetings run locally here. The lost
  // speakers are told because the upload had diarization switched on.
  expect(takeWithdrawals()).toEqual([
    { provider: 'OpenAI', lost: 'speakers' },
    { provider: 'OpenAI', from: 'GPT-4o Mini Transcribe', to: 'GPT Live Transcribe' },
    { provider: 'OpenAI', from: 'GPT-4o Transcribe', to: 'GPT Transcribe' },
  ]);
});

/*
 * Brings entries of older versions to their present names and values, working on the raw text in
 * the storage. A fresh storage is settled first, which marks the flagged steps as done; otherwise
 * the steps run in the order of the list. That order matters: early steps still write older names
 * such as reasoningMode, the copies for meetings build on them, and only later does the renaming
 * turn both into present names. Steps without a flag run at every start and must therefore find
 * nothing to do the second time.
 */
import type { Logger } from '../../../shared/logger.ts';
import { parseJson } from '../../../shared/looseJson.ts';
import { deriveLegacyReasoningMode, deriveLegacyTranscriptionMode } from './olderModes.ts';
import { sweepRetiredCloudModelSelections } from './retiredModels.ts';

type Log = Pick<Logger, 'info'>;
/**
 * A step edits the storage in place. Its flag is written only after it returns, so one that throws
 * halfway runs again over its own partial result.
 */
type Migrate = (entries: Storage, log: Log) => void;

export interface Migration {
  readonly migrate: Migrate;
  /** Runs until this entry holds this text, and then writes it. Without one it runs at every start. */
  readonly until?: readonly [flag: string, done: string];
}

/**
 * Holds '1' once the assistant is settled, or 'key-pending' when its settings were copied and its
 * key was not.
 */
const ASSISTANT_SEEDED = '_dictationAgentSeeded';
/**
 * This address does not count as a server of the user's own.
 */
const DEFAULT_TRANSCRIPTION_ADDRESS = 'https://api.openai.com/v1';

/**
 * Copied for meetings and uploads alike. One of these without transcriptionMode also marks a
 * storage as older.
 */
const SPEECH_ENTRIES = [
  'useLocalWhisper',
  'whisperModel',
  'localTranscriptionProvider',
  'parakeetModel',
  'cohereModel',
  'cloudTranscriptionProvider',
  'cloudTranscriptionModel',
  'cloudTranscriptionBaseUrl',
  'cloudTranscriptionMode',
  'transcriptionMode',
];
/**
 * Copied for meetings only.
 */
const SERVER_ENTRIES = ['remoteTranscriptionType', 'remoteTranscriptionUrl'];
/**
 * Still the older names: the copy for meetings makes meetingReasoningMode of reasoningMode, and
 * the renaming makes noteFormattingMode of that.
 */
const REASONING_ENTRIES = [
  'reasoningProvider',
  'reasoningModel',
  'reasoningMode',
  'cloudReasoningMode',
  'cloudReasoningBaseUrl',
  'remoteReasoningType',
  'remoteReasoningUrl',
];

const OLDER_PROMPTS = ['customUnifiedPrompt', 'agentSystemPrompt'];
/**
 * Older name on the left, present name on the right. A name on the left also marks a storage as
 * older, so a name still in use must not stand there.
 */
const RENAMED_ENTRIES = {
  reasoningModel: 'cleanupModel',
  reasoningProvider: 'cleanupProvider',
  reasoningMode: 'cleanupMode',
  useReasoningModel: 'useCleanupModel',
  cloudReasoningMode: 'cleanupCloudMode',
  cloudReasoningBaseUrl: 'cleanupCloudBaseUrl',
  customReasoningApiKey: 'cleanupCustomApiKey',
  remoteReasoningUrl: 'cleanupRemoteUrl',
  meetingReasoningMode: 'noteFormattingMode',
  meetingReasoningProvider: 'noteFormattingProvider',
  meetingReasoningModel: 'noteFormattingModel',
  meetingCloudReasoningMode: 'noteFormattingCloudMode',
  meetingCloudReasoningBaseUrl: 'noteFormattingCloudBaseUrl',
  meetingRemoteReasoningUrl: 'noteFormattingRemoteUrl',
  agentInferenceMode: 'chatAgentMode',
  agentProvider: 'chatAgentProvider',
  agentModel: 'chatAgentModel',
  cloudAgentMode: 'chatAgentCloudMode',
  remoteAgentUrl: 'chatAgentRemoteUrl',
};

const copyTo =
  (prefix: string, keys: readonly string[]): Migrate =>
  (entries) => {
    for (const key of keys) {
      const stored = entries.getItem(key);
      // With the prefix 'upload', whisperModel becomes uploadWhisperModel. A value already under
      // the new name is overwritten; the step's flag keeps that from happening at later starts.
      if (stored !== null) entries.setItem(`${prefix}${key.charAt(0).toUpperCase()}${key.slice(1)}`, stored);
    }
  };

function chooseMicrophoneMode(entries: Storage): void {
  // A valid mode ends the step, which is why it needs no flag.
  if (['system', 'built-in', 'specific'].includes(entries.getItem('microphoneSelectionMode') ?? '')) return;
  const device = entries.getItem('selectedMicDeviceId') || 'default';
  const withoutBuiltIn = device === 'default' ? 'system' : 'specific';
  // The wish for the built-in microphone wins over a chosen device: 'headset' gives 'specific',
  // but 'built-in' if preferBuiltInMic is 'true'. No device, or an empty one, gives 'system'.
  const mode = entries.getItem('preferBuiltInMic') === 'true' ? 'built-in' : withoutBuiltIn;
  entries.setItem('microphoneSelectionMode', mode);
}

function nameChineseScript(entries: Storage): void {
  if (entries.getItem('preferredLanguage') === 'zh') entries.setItem('preferredLanguage', 'zh-CN');
}

/**
 * Overwrites the mode from the older flag, cloud mode and provider. It has to run before the
 * copies for meetings and uploads, which take the derived mode with them.
 */
function deriveModes(entries: Storage): void {
  const provider = entries.getItem('cloudTranscriptionProvider');
  const cloudMode = entries.getItem('cloudTranscriptionMode');
  const useLocal = entries.getItem('useLocalWhisper') === 'true';
  entries.setItem('transcriptionMode', deriveLegacyTranscriptionMode(useLocal, cloudMode, provider));
  if (provider === 'custom' && cloudMode === 'byok') {
    entries.setItem('remoteTranscriptionType', 'openai-compatible');
    const address = entries.getItem('cloudTranscriptionBaseUrl');
    const isOwn = address && address !== DEFAULT_TRANSCRIPTION_ADDRESS;
    // An address the user already gave for the server is kept.
    if (isOwn && !entries.getItem('remoteTranscriptionUrl'))
      entries.setItem('remoteTranscriptionUrl', address);
  }

  const reasoningProvider = entries.getItem('reasoningProvider');
  const reasoningCloudMode = entries.getItem('cloudReasoningMode');
  // Written under the older name, because the renaming comes later and moves it to cleanupMode.
  entries.setItem('reasoningMode', deriveLegacyReasoningMode(reasoningCloudMode, reasoningProvider));
  if (reasoningProvider === 'custom' && reasoningCloudMode === 'byok') {
    entries.setItem('remoteReasoningType', 'openai-compatible');
  }
}

/** A job in local mode with its local engine switched off would go to the cloud behind the user's back. */
function repairRouting(entries: Storage, log: Log): void {
  // Here the mode wins and the flag is corrected; for meetings deriveMeetingModes does the
  // reverse.
  const keys = [
    ['transcriptionMode', 'useLocalWhisper'],
    ['uploadTranscriptionMode', 'uploadUseLocalWhisper'],
  ]
    .filter(
      ([mode = '', useLocal = '']) =>
        entries.getItem(mode) === 'local' && entries.getItem(useLocal) !== 'true',
    )
    .map(([, useLocal = '']) => useLocal);
  // Gathered before the loop writes, since afterwards each of these flags is 'true'. A flag that
  // was merely absent is filled in without a log entry.
  const wrong = keys.filter((key) => entries.getItem(key) !== null);
  for (const key of keys) entries.setItem(key, 'true');
  if (wrong.length === 0) return;
  const details = { keys: wrong };
  log.info('Repaired transcription routing that disagreed with the selected mode', details, 'settings');
}

function deriveChatMode(entries: Storage): void {
  const mode = deriveLegacyReasoningMode(entries.getItem('cloudAgentMode'), entries.getItem('agentProvider'));
  // Also an older name; the renaming moves it to chatAgentMode.
  entries.setItem('agentInferenceMode', mode);
}

function splitPrompts(entries: Storage): void {
  // Skips what is not text or is empty, and never replaces a prompt that is already there.
  const fill = (kind: string, prompt: unknown) => {
    const key = `customPrompt.${kind}`;
    if (typeof prompt === 'string' && prompt && !entries.getItem(key)) entries.setItem(key, prompt);
  };
  // The unified prompt was stored as JSON, the chat prompt as plain text, so only the first is
  // parsed.
  const unified = parseJson(entries.getItem('customUnifiedPrompt') ?? '');
  fill('cleanup', unified);
  fill('dictationAgent', unified);
  fill('chatAgent', entries.getItem('agentSystemPrompt'));
  for (const key of OLDER_PROMPTS) entries.removeItem(key);
}

function renameEntries(entries: Storage): void {
  for (const [before, now] of Object.entries(RENAMED_ENTRIES)) {
    const stored = entries.getItem(before);
    // The present name wins: with reasoningModel 'old' and cleanupModel 'new', 'new' stays. An
    // empty text counts as a value too. The older entry goes in either case.
    if (stored !== null && entries.getItem(now) === null) entries.setItem(now, stored);
    entries.removeItem(before);
  }
}

/** The assistant once shared the settings of the chats. Their key is copied when the service is there. */
function seedAssistant(entries: Storage): void {
  // Any value ends the step, 'key-pending' included, so the settings are copied at most once.
  if (entries.getItem(ASSISTANT_SEEDED) !== null) return;
  const has = (role: string) => entries.getItem(`dictationAgent${role}`) !== null;
  // One of these three is enough to show a choice of the assistant's own; nothing is copied over
  // it.
  if (['Mode', 'Provider', 'Model'].some(has)) {
    entries.setItem(ASSISTANT_SEEDED, '1');
    return;
  }
  // Reads the present names of the chat settings, so the renaming has to come first.
  for (const role of ['Mode', 'Provider', 'Model', 'CloudMode', 'CloudBaseUrl', 'RemoteUrl']) {
    const stored = entries.getItem(`chatAgent${role}`);
    if (stored !== null) entries.setItem(`dictationAgent${role}`, stored);
  }
  entries.setItem(ASSISTANT_SEEDED, 'key-pending');
}

function deriveMeetingModes(entries: Storage, log: Log): void {
  // Collects what was written, for the log alone.
  const written: Record<string, string> = {};
  const write = (key: string, mode: string) => {
    entries.setItem(key, mode);
    written[key] = mode;
  };
  const useLocal = entries.getItem('meetingUseLocalWhisper');
  const cloudMode = entries.getItem('meetingCloudTranscriptionMode');
  // Derives a mode only if none is stored and at least one of the flag and the cloud mode is; with
  // neither there is nothing to derive from.
  if (entries.getItem('meetingTranscriptionMode') === null && (useLocal ?? cloudMode) !== null) {
    const provider = entries.getItem('meetingCloudTranscriptionProvider');
    write(
      'meetingTranscriptionMode',
      deriveLegacyTranscriptionMode(useLocal === 'true', cloudMode, provider),
    );
  }
  // The flag wins over a stored mode: 'true' beside 'providers' ends as 'local'.
  if (useLocal === 'true' && entries.getItem('meetingTranscriptionMode') !== 'local') {
    write('meetingTranscriptionMode', 'local');
  }
  const notesCloudMode = entries.getItem('noteFormattingCloudMode');
  if (entries.getItem('noteFormattingMode') === null && notesCloudMode !== null) {
    const mode = deriveLegacyReasoningMode(notesCloudMode, entries.getItem('noteFormattingProvider'));
    // Any other result is not stored, so the mode stays absent and is derived again at the next
    // start.
    if (mode === 'local') write('noteFormattingMode', mode);
  }
  if (Object.keys(written).length === 0) return;
  log.info('Re-derived Note Recording modes the follow-flag migration had skipped', written, 'settings');
}

/** What earlier versions stored, brought up to date in this order. Each builds on the ones before it. */
export const MIGRATIONS: readonly Migration[] = [
  { migrate: chooseMicrophoneMode },
  { migrate: nameChineseScript },
  { migrate: deriveModes, until: ['_providerSettingsMigrated', '1'] },
  {
    migrate: copyTo('meeting', [...SPEECH_ENTRIES, ...SERVER_ENTRIES]),
    until: ['meetingFollowsTranscription', 'false'],
  },
  { migrate: copyTo('meeting', REASONING_ENTRIES), until: ['meetingFollowsReasoning', 'false'] },
  { migrate: copyTo('upload', SPEECH_ENTRIES), until: ['uploadTranscriptionMigrated', 'true'] },
  { migrate: repairRouting },
  { migrate: deriveChatMode, until: ['_agentModeMigrated', '1'] },
  { migrate: splitPrompts, until: ['_promptsMigrated', '1'] },
  { migrate: renameEntries, until: ['_llmScopeKeysMigrated', '1'] },
  { migrate: seedAssistant },
  { migrate: deriveMeetingModes },
  { migrate: sweepRetiredCloudModelSelections },
];

/** All that a storage says in which nothing is left to migrate. */
const DONE: ReadonlyArray<readonly [flag: string, done: string]> = [
  ...MIGRATIONS.flatMap(({ until }) => (until ? [until] : [])),
  [ASSISTANT_SEEDED, '1'],
];

/** Whether an older version has written here: by its names, its flags, or a speech engine without a mode. */
function isOfOlderVersion(entries: Storage): boolean {
  // An empty text counts as present; only a missing entry does not.
  const has = (key: string) => entries.getItem(key) !== null;
  // The flags are looked for as well, so this has to be asked before any step or
  // settleFreshStorage writes one.
  const olderNames = [...REASONING_ENTRIES, ...Object.keys(RENAMED_ENTRIES), ...OLDER_PROMPTS];
  return (
    [...olderNames, ...DONE.map(([flag]) => flag)].some(has) ||
    (!has('transcriptionMode') && SPEECH_ENTRIES.some(has))
  );
}

/** What a fresh storage holds was meant as it stands, and no migration may touch it. */
export function settleFreshStorage(entries: Storage): void {
  // Also marks the assistant as settled, so seedAssistant copies nothing. The other steps without
  // a flag still run on a fresh storage.
  if (!isOfOlderVersion(entries)) for (const done of DONE) entries.setItem(...done);
}

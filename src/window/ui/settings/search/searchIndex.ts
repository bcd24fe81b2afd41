/*
 * Lists the settings that the search can find, page by page, with the place to jump to and the
 * translation keys to match against. The entries are plain data written under their page; on
 * loading they are flattened into one list in which each entry also carries its page. That list is
 * built once and holds keys and no translated text, so a change of language does not touch it.
 * Shared groups of keys let one entry answer for settings that sit in a sheet behind it, and some
 * groups are derived from the voice detection settings themselves.
 */
import { VAD_LIMITS } from '../../../../shared/config/whisperVad.ts';
import { VAD_CONTEXTS } from '../advanced/VadSettings.tsx';
import type { SettingsPageId } from '../settingsNavigation.ts';
import { SETTINGS_PAGE_IDS } from '../settingsTargets.ts';

/** One setting that the search finds. Its texts are keys, translated when the user searches. */
export interface SettingsSearchEntry {
  page: SettingsPageId;
  /**
   * Marks the spot on the page, and is not unique. 'runs' exists on the dictation, meetings and
   * assistant pages, so an anchor means something only together with its page. Within a page,
   * several entries may share one too: 'tidy-up' serves both the switch and the editing of its
   * instructions. Anything that needs to tell entries apart has to look at more than page and
   * anchor.
   */
  anchor: string;
  /**
   * A full translation key, as are description and covers. It is often the label of the setting
   * itself, so that the search finds the words seen on the page; where a hit needs wording of its
   * own, the key lies under settingsView.search, as with the notes folder.
   */
  title: string;
  description?: string;
  /** The end of a key under `settingsView.search.keywords`. */
  keywords?: string;
  /** The titles of further settings that are changed there, in a sheet or behind "Show". */
  covers?: readonly string[];
  /** Without it the setting is not on its page. */
  needs?: SettingsNeed;
}

/**
 * These names have to match the keys of the object that the search hook builds from the account,
 * telemetry and update state. There 'cloud' is the availability of the account service and
 * 'account' is being signed in, so the devices entry is offered only after signing in, while sync
 * and team need only the service. A new need takes a flag in that hook as well.
 */
type SettingsNeed = 'cloud' | 'account' | 'crashReports' | 'usageStatistics' | 'updates';

/**
 * Fields of the speech model setup. They are spread into the covers of the dictation entry 'runs',
 * so a search for a server address leads to the row through which they are changed.
 */
const SPEECH_FIELDS = [
  'settingsPage.selfHosted.serverUrl',
  'transcription.endpointUrl',
  'transcription.corti.environment',
  'transcription.corti.tenant',
];
/**
 * Shared by the entries that choose a language model: the dictation steps, the translation, the
 * assistant, the chat and the summaries. A key added here becomes findable through all of them, so
 * one search for the endpoint can give a hit for each. Most of these entries hold this very array
 * and not a copy, which is one more reason not to change it at run time.
 */
const LANGUAGE_MODEL_FIELDS = [
  'settingsView.picker.modes.selfHosted',
  'reasoning.custom.endpointTitle',
  'reasoning.disableThinking.label',
];
/**
 * Built from the limits and contexts that the voice detection settings use, so a field added there
 * is searchable without an edit here, as long as its translation follows the same pattern. A field
 * named x becomes settingsPage.transcription.vad.fields.x.label, and a context named y becomes
 * settingsPage.transcription.vad.toggles.y.title.
 */
const VOICE_DETECTION_FIELDS = [
  ...Object.keys(VAD_LIMITS).map((field) => `settingsPage.transcription.vad.fields.${field}.label`),
  ...VAD_CONTEXTS.map((context) => `settingsPage.transcription.vad.toggles.${context}.title`),
];
/**
 * The names are the last part of the key: 'whisperGpu' becomes settingsView.advanced.whisperGpu.
 * Together with the voice detection fields they are covered by the single entry 'performance' on
 * the advanced page.
 */
const GPU_ROWS = ['whisperGpu', 'llamaGpu', 'transcriptionGpu', 'intelligenceGpu'].map(
  (row) => `settingsView.advanced.${row}`,
);

/**
 * The Record type asks for a list for every page, so a new page does not compile until it has one,
 * even if empty. Order matters only inside a list: the pages themselves are taken in the order of
 * SETTINGS_PAGE_IDS, so moving a whole block here changes nothing, while moving an entry within
 * its block does. An entry whose setting is hidden for some builds or accounts needs its needs, or
 * the search would lead to something that is not on the page; the entry 'auto-install' has one,
 * while 'updates' beside it is always offered.
 */
const ENTRIES: Record<SettingsPageId, Array<Omit<SettingsSearchEntry, 'page'>>> = {
  general: [
    { anchor: 'appearance', title: 'settingsView.general.appearance', keywords: 'theme' },
    {
      anchor: 'ui-language',
      title: 'settingsView.general.uiLanguage',
      description: 'settingsView.general.uiLanguageDescription',
    },
    { anchor: 'launch-at-login', title: 'settingsView.general.startup.launchAtLogin', keywords: 'startup' },
    { anchor: 'start-minimized', title: 'settingsView.general.startup.startMinimized' },
    { anchor: 'startup', title: 'tray.quit' },
    {
      anchor: 'allow-notifications',
      title: 'settingsView.general.notifications.allow',
      description: 'settingsView.general.notifications.allowDescription',
    },
    {
      anchor: 'typing-speed',
      title: 'settingsView.general.insights.typingSpeed',
      description: 'settingsView.general.insights.typingSpeedDescription',
    },
  ],
  shortcuts: [
    { anchor: 'dictation-shortcut', title: 'settingsView.shortcuts.dictate', keywords: 'hotkey' },
    {
      anchor: 'assistant-shortcut',
      title: 'settingsView.shortcuts.assistant',
      description: 'settingsView.shortcuts.assistantDescription',
      keywords: 'hotkey',
    },
    {
      anchor: 'translation-shortcut',
      title: 'settingsView.shortcuts.translate',
      description: 'settingsView.shortcuts.translateDescription',
      keywords: 'hotkey',
    },
    {
      anchor: 'meeting-shortcut',
      title: 'settingsView.shortcuts.meeting',
      description: 'settingsView.shortcuts.meetingDescription',
      keywords: 'hotkey',
    },
  ],
  dictation: [
    {
      anchor: 'runs',
      title: 'settingsView.dictation.runs',
      keywords: 'model',
      covers: [
        'settingsView.dictation.steps.transcribe',
        'settingsView.dictation.steps.tidy',
        ...SPEECH_FIELDS,
        ...LANGUAGE_MODEL_FIELDS,
      ],
    },
    { anchor: 'tap-or-hold', title: 'settingsView.dictation.tapOrHold', keywords: 'pushToTalk' },
    { anchor: 'microphone', title: 'settingsView.dictation.mic.title', keywords: 'mic' },
    { anchor: 'mic-warm', title: 'settingsView.dictation.mic.warm' },
    {
      anchor: 'spoken-language',
      title: 'settingsView.dictation.language',
      description: 'settingsView.dictation.languageDescription',
      keywords: 'language',
    },
    {
      anchor: 'spoken-languages',
      title: 'settingsView.dictation.spokenLanguages',
      description: 'settingsView.dictation.spokenLanguagesDescription',
      keywords: 'language',
    },
    { anchor: 'chinese-script', title: 'settingsView.dictation.chineseScript' },
    {
      anchor: 'tidy-up',
      title: 'settingsView.dictation.tidy',
      description: 'settingsView.dictation.tidyDescription',
      keywords: 'cleanup',
    },
    { anchor: 'tidy-up', title: 'settingsView.dictation.editInstructions', keywords: 'prompt' },
    {
      anchor: 'preview',
      title: 'settingsView.dictation.preview',
      description: 'settingsView.dictation.previewDescription',
    },
    {
      anchor: 'auto-paste',
      title: 'settingsView.dictation.autoPaste',
      description: 'settingsView.dictation.autoPasteDescription',
    },
    { anchor: 'keep-clipboard', title: 'settingsView.dictation.keepClipboard' },
    {
      anchor: 'auto-learn',
      title: 'settingsView.dictation.autoLearn',
      description: 'settingsView.dictation.autoLearnDescription',
      keywords: 'dictionary',
    },
    {
      anchor: 'translate-toggle',
      title: 'settingsView.dictation.translateToggle',
      description: 'settingsView.dictation.translateToggleDescription',
      keywords: 'translation',
    },
    { anchor: 'translate-into', title: 'settingsView.dictation.translateInto' },
    { anchor: 'translate-source', title: 'settingsView.dictation.translateFrom' },
    {
      anchor: 'translate-model',
      title: 'settingsView.search.translationModelTitle',
      covers: LANGUAGE_MODEL_FIELDS,
    },
    { anchor: 'pill-position', title: 'settingsView.dictation.pill.where', keywords: 'pill' },
    { anchor: 'pill-hide', title: 'settingsView.dictation.pill.hide', keywords: 'pill' },
    {
      anchor: 'sounds',
      title: 'settingsView.dictation.pill.sounds',
      description: 'settingsView.dictation.pill.soundsDescription',
    },
    { anchor: 'pause-media', title: 'settingsView.dictation.pill.pauseMedia' },
  ],
  meetings: [
    {
      anchor: 'runs',
      title: 'settingsView.meetings.runs',
      keywords: 'model',
      covers: ['settingsView.meetings.steps.live', 'settingsView.meetings.steps.after'],
    },
    {
      anchor: 'post-meeting',
      title: 'settingsView.meetings.clean.row',
      description: 'settingsView.meetings.clean.title',
    },
    {
      anchor: 'meeting-detection',
      title: 'settingsView.meetings.detect',
      description: 'settingsView.meetings.detectDescription',
    },
    {
      anchor: 'calendar-reminders',
      title: 'settingsView.meetings.remind',
      description: 'settingsView.meetings.remindDescription',
      keywords: 'calendar',
    },
    { anchor: 'calls-only', title: 'settingsView.meetings.callsOnly' },
    { anchor: 'meeting-key', title: 'settingsView.meetings.shortcut', keywords: 'hotkey' },
    { anchor: 'meeting-layout', title: 'settingsView.meetings.layout' },
    { anchor: 'identify-speakers', title: 'settings.meeting.speakerDetection.title', keywords: 'speakers' },
    { anchor: 'diarizer', title: 'settingsView.meetings.diarizer', keywords: 'speakers' },
    { anchor: 'saved-voices', title: 'settingsView.meetings.namePeople', keywords: 'speakers' },
    { anchor: 'consent', title: 'settingsView.meetings.consent.show', keywords: 'consent' },
    { anchor: 'consent-copy', title: 'settingsView.meetings.consent.autoCopy', keywords: 'consent' },
    { anchor: 'consent-message', title: 'consent.settings.message', keywords: 'consent' },
  ],
  assistant: [
    {
      anchor: 'runs',
      title: 'settingsView.assistant.runs',
      keywords: 'model',
      covers: LANGUAGE_MODEL_FIELDS,
    },
    { anchor: 'use-assistant', title: 'settingsView.assistant.enable', keywords: 'assistant' },
    { anchor: 'assistant-name', title: 'settingsView.assistant.nameRow', keywords: 'wakeWord' },
    { anchor: 'screen-context', title: 'settingsView.assistant.screen.see', keywords: 'screenshot' },
    { anchor: 'vision-model', title: 'settingsView.assistant.screen.separate', keywords: 'screenshot' },
    {
      anchor: 'chat-model',
      title: 'settingsView.assistant.chat.title',
      description: 'settingsView.assistant.chat.meta',
      covers: LANGUAGE_MODEL_FIELDS,
      keywords: 'model',
    },
    {
      anchor: 'instructions',
      title: 'settingsView.instructions.title',
      description: 'settingsView.assistant.instructionsDescription',
      keywords: 'prompt',
    },
  ],
  notes: [
    {
      anchor: 'summary-model',
      title: 'settingsView.notes.summaries',
      keywords: 'model',
      covers: LANGUAGE_MODEL_FIELDS,
    },
    { anchor: 'titles', title: 'settingsView.notes.titles' },
    { anchor: 'upload-model', title: 'settingsView.search.uploadTitle', keywords: 'upload' },
    { anchor: 'labels', title: 'settingsView.notes.labels' },
    { anchor: 'labels-auto', title: 'settingsView.notes.autoApply' },
    {
      anchor: 'note-files',
      title: 'settingsView.notes.saveFiles',
      description: 'settingsView.notes.saveFilesDescription',
      keywords: 'export',
    },
    {
      anchor: 'note-files-path',
      title: 'settingsView.search.notesFolderTitle',
      covers: ['settingsView.notes.savedIn'],
    },
    { anchor: 'granola', title: 'settings.granolaImport.title', keywords: 'import' },
  ],
  models: [
    { anchor: 'storage', title: 'settingsView.models.clearUnused', keywords: 'storage' },
    { anchor: 'installed', title: 'settingsView.search.installedTitle', keywords: 'model' },
    { anchor: 'add-speech', title: 'settingsView.models.addSpeech', keywords: 'download' },
    { anchor: 'add-language', title: 'settingsView.models.addLanguage', keywords: 'download' },
    { anchor: 'providers', title: 'settingsView.models.providers', keywords: 'apiKey' },
  ],
  account: [
    { anchor: 'account', title: 'settingsView.pages.account', keywords: 'account' },
    { anchor: 'devices', title: 'settingsPage.account.devices.label', needs: 'account' },
    {
      anchor: 'sync',
      title: 'settingsPage.sync.title',
      description: 'settingsView.sync.whatSyncs',
      needs: 'cloud',
    },
    { anchor: 'team', title: 'settingsPage.team.title', needs: 'cloud' },
  ],
  privacy: [
    { anchor: 'data-flow', title: 'settingsView.privacy.flow.title' },
    {
      anchor: 'people-pictures',
      title: 'settingsView.privacy.pictures',
      description: 'settingsView.privacy.picturesDescription',
    },
    {
      anchor: 'keep-history',
      title: 'settingsView.privacy.keepHistory',
      description: 'settingsView.privacy.keepHistoryDescription',
    },
    { anchor: 'transcript-retention', title: 'settingsView.privacy.deleteAfter', keywords: 'retention' },
    { anchor: 'audio-retention', title: 'settingsView.privacy.keepAudio', keywords: 'retention' },
    { anchor: 'save-discarded', title: 'settingsView.privacy.keepCancelled' },
    { anchor: 'audio-storage', title: 'settingsView.privacy.deleteAudioTitle' },
    { anchor: 'meeting-audio', title: 'settingsView.privacy.audioMeetings' },
    {
      anchor: 'crash-reports',
      title: 'settingsPage.telemetry.crashReports',
      keywords: 'telemetry',
      needs: 'crashReports',
    },
    {
      anchor: 'usage-statistics',
      title: 'settingsPage.telemetry.usageStatistics',
      keywords: 'telemetry',
      needs: 'usageStatistics',
    },
    { anchor: 'permissions', title: 'settingsPage.permissions.title', keywords: 'permissions' },
  ],
  advanced: [
    { anchor: 'updates', title: 'settingsPage.general.updates.title', keywords: 'version' },
    { anchor: 'auto-install', title: 'settingsPage.general.updates.autoInstall', needs: 'updates' },
    { anchor: 'about', title: 'settingsView.advanced.about', keywords: 'licenses' },
    { anchor: 'cli', title: 'settingsView.advanced.cli', keywords: 'cli' },
    { anchor: 'mcp', title: 'settingsView.advanced.mcp' },
    {
      anchor: 'performance',
      title: 'settingsView.advanced.vad',
      keywords: 'gpu',
      covers: [...VOICE_DETECTION_FIELDS, ...GPU_ROWS],
    },
    { anchor: 'debug-logging', title: 'settingsView.advanced.debug', keywords: 'logs' },
    { anchor: 'reset-orvane', title: 'settingsView.advanced.reset', keywords: 'erase' },
  ],
};

/** Among equally good hits, this order decides. */
export const SETTINGS_SEARCH_INDEX: readonly SettingsSearchEntry[] = SETTINGS_PAGE_IDS.flatMap((page) =>
  ENTRIES[page].map((entry) => ({ page, ...entry })),
);

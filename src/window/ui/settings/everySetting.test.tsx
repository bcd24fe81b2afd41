// Each row of the settings table is found by the search and changed where the search leads, or is named here as having no control.
import { screen, waitFor, within } from '@testing-library/react';
import { expect, it } from 'vitest';
import { SECRET_SLOTS } from '../../../shared/config/secretSlots.ts';
import { DEFAULT_POST_MEETING_ENGINE_ID, getSettings } from '../../settings/index.ts';
import { SETTING_KEYS, type SettingKey, type StoredSettings } from '../../settings/table/index.ts';
import { runOn } from './testing/machines.ts';
import { type Answers, showSettings } from './testing/showSettings.tsx';

type Settings = Partial<StoredSettings>;
/**
 * Gets the rendered settings and the element that the search led to; a step uses whichever it
 * needs.
 */
type Step = (shown: ReturnType<typeof showSettings>, place: HTMLElement) => Promise<unknown>;
/** `changed` is all that the steps change. */
type Case = [query: string, steps: Step[], changed: Settings, given?: Settings];

/**
 * Has to equal the id in the `modelGetAll` answer below, since the local language cases expect it
 * to be stored.
 */
const LOCAL_LLM = 'lfm2.5-1.2b-instruct-q4_k_m';
const ADDRESS = 'http://192.168.1.9/v1';

/**
 * The answer of a model listing in which each given name counts as downloaded.
 */
const onDisk = (...names: string[]) => ({
  success: true,
  cache_dir: '',
  models: names.map((model) => ({ success: true, downloaded: true, model })),
});
/**
 * A new object for each call, reporting success, so that a hotkey or folder change is accepted.
 */
const taken = () => ({ success: true, message: '' });
/**
 * Fields shared by both engines below; the built-in one replaces the provider. `as const` keeps
 * the provider a literal type instead of any string.
 */
const engine = { downloaded: true, wordTimings: true, provider: 'qwen', model: 'qwen3-asr-0.6b' } as const;
const diarizer = { provider: 'fluid', model: 'm', downloaded: true, maxSpeakers: null };

/**
 * Canned replies passed to `showSettings` in each case. Several values reappear as expectations in
 * the tables, so change both together.
 */
const ANSWERS: Answers = {
  updateHotkey: taken,
  updateVoiceAgentHotkey: taken,
  updateTranslationHotkey: taken,
  registerMeetingHotkey: taken,
  checkScreenRecordingAccess: () => ({ granted: true, status: 'granted', supported: true }),
  // Differs from the folder that the picker returns, so the two cannot be mistaken for each other.
  noteFilesGetDefaultPath: () => '/usual',
  noteFilesSetEnabled: taken,
  noteFilesSetPath: taken,
  // The path that the “Saved in” case expects to find stored after pressing “Change”.
  noteFilesPickFolder: () => ({ canceled: false, path: '/notes' }),
  // The Whisper cases pick `small`, which therefore has to be among the downloaded models.
  listWhisperModels: () => onDisk('base', 'small'),
  // Cohere's model comes in this same listing, and the Cohere cases depend on it.
  listParakeetModels: () => onDisk('parakeet-tdt-0.6b-v3', 'cohere-transcribe-03-2026'),
  // The cast lets the reply carry only the two fields given here instead of a whole model record.
  modelGetAll: () => [{ id: LOCAL_LLM, isDownloaded: true }] as never,
  // The second id is expected by both the “Re-transcribe” case and the upload case that picks
  // Qwen.
  listReprocessEngines: () => [
    { ...engine, provider: 'fluid', id: DEFAULT_POST_MEETING_ENGINE_ID, label: 'Built-in' },
    { ...engine, id: 'qwen:qwen3-asr-0.6b', label: 'Qwen' },
  ],
  // Two entries, so that the speaker detection case has another one to choose.
  listDiarizationEngines: () => [
    { ...diarizer, id: 'a:first', label: 'First' },
    { ...diarizer, id: 'a:second', label: 'Second' },
  ],
};

/** The sheet or list that is open, else the place that the search led to. */
function inFront(place: HTMLElement): HTMLElement {
  // The settings window is itself a dialog and is left out; otherwise it would count as a layer on
  // top of the found place.
  const layers = document.querySelectorAll<HTMLElement>(
    '.kit-dialog:not([data-settings-window]), [role=listbox]',
  );
  // Matches come in document order, so this is the last layer in the document, such as a list
  // opened from within a sheet.
  return [...layers].at(-1) ?? place;
}

/**
 * Looks for the front layer anew on each try, so a sheet that opens late is still found.
 * `getByRole` throws on several matches, so a role without a name works only where there is
 * exactly one.
 */
const find = (place: HTMLElement, role: string, name?: string | RegExp) =>
  waitFor(() => within(inFront(place)).getByRole(role, { name }));
/**
 * Only describes the click: the tables are built before anything is rendered, and the element is
 * looked up when the step runs.
 */
const press =
  (role: string, name?: string | RegExp): Step =>
  async ({ user }, place) =>
    user.click(await find(place, role, name));
const button = (name: string | RegExp) => press('button', name);
const radio = (name: string | RegExp) => press('radio', name);
/**
 * Has no name, so the found row must contain a single switch.
 */
const flip = [press('switch')];
/**
 * Two steps, because the option exists only once the list is open; `inFront` then searches that
 * list instead of the row.
 */
const select = (option: string) => [press('combobox'), press('option', option)];
const type =
  (name: string, text: string, role = 'textbox'): Step =>
  async ({ user }, place) => {
    // Selects the old text, so that the paste replaces it rather than adding to it.
    await user.tripleClick(await find(place, role, name));
    // Arrives as one change. Typed key by key, a speed of 65 would first pass through 6, which is
    // outside the accepted range.
    await user.paste(text);
    // Leaves the field, for inputs that act on blur.
    await user.tab();
  };
/**
 * Waits until the field is capturing before the key is pressed; pressed sooner, F9 could go
 * unrecorded.
 */
const record: Step[] = [
  button('Set shortcut'),
  () => waitFor(() => expect(document.querySelector('[data-capturing]')).not.toBeNull()),
  ({ user }) => user.keyboard('[F9]'),
];
/**
 * For rows whose only step is the switch. A flip goes to the opposite value, so `changed` must
 * name the one that the setting does not start with.
 */
const switched = (query: string, changed: Settings, given?: Settings): Case => [query, flip, changed, given];

/**
 * Given beforehand to the cases that need translation switched on, and so not counted as a change.
 */
const TRANSLATING = { useDictationTranslation: true };
const SEEING = { voiceAgentScreenContext: true };

/**
 * The expected object must name each setting that a choice writes, not just the obvious one.
 * Choosing French as the target, for example, stores both the list `['fr']` and the single
 * language `'fr'`. A query may also be words from a description, and may occur twice with
 * different outcomes.
 */
const ROWS: Case[] = [
  ['Appearance', [radio('Dark')], { theme: 'dark' }],
  ['Orvane’s language', select('Deutsch'), { uiLanguage: 'de' }],
  switched('Start without the main window', { startMinimized: true }),
  switched('Allow notifications', { notificationsEnabled: false }),
  ['Your typing speed', [type('Your typing speed', '65', 'spinbutton')], { typingWordsPerMinute: 65 }],
  ['Dictate hotkey', record, { dictationKey: 'F9' }],
  ['Ask the assistant', record, { voiceAgentKey: 'F9' }],
  ['translate hotkey', record, { translationKey: 'F9' }],
  ['Start a meeting', record, { meetingKey: 'F9' }],
  ['Tap or hold', [radio('Hold')], { activationMode: 'push' }],
  [
    'Microphone',
    select('USB Desk'),
    {
      microphoneSelectionMode: 'specific',
      selectedMicDeviceId: 'USB Desk',
      selectedMicDeviceLabel: 'USB Desk',
    },
  ],
  ['Microphone', select('Built-in Audio'), { microphoneSelectionMode: 'built-in', preferBuiltInMic: true }],
  ['Keep the microphone ready', select('1 minute'), { micWarmHoldSeconds: 60 }],
  ['You speak', select('French'), { preferredLanguage: 'fr' }],
  ['Languages you speak', select('French'), { spokenLanguages: ['en-US', 'fr'] }],
  ['Chinese script', select('Traditional (繁體)'), { chineseScriptPreference: 'traditional' }],
  switched('Tidy up what you say', { useCleanupModel: false }),
  switched('Show words as you speak', { showTranscriptionPreview: true }),
  switched('Paste into the app automatically', { autoPasteEnabled: false }),
  switched('Keep the text on the clipboard', { keepTranscriptionInClipboard: true }),
  switched('Learn from your corrections', { autoLearnCorrections: false }),
  switched('tidied up, translated', { useDictationTranslation: true }),
  [
    'Translate into',
    select('French'),
    { translationTargets: ['fr'], translationTargetLanguage: 'fr' },
    TRANSLATING,
  ],
  ['You speak in', select('Czech'), { translationSourceLanguage: 'cs' }, TRANSLATING],
  ['Where it appears', [radio('Bottom Left')], { panelStartPosition: 'bottom-left' }],
  switched('Hide it until you start dictating', { floatingIconAutoHide: true }),
  switched('Sounds', { audioCuesEnabled: false }),
  switched('Pictures of people', { showPeoplePictures: true }),
  switched('Pause music while you dictate', { pauseMediaOnDictation: true }),
  ['Re-transcribe', [radio(/Qwen/)], { postMeetingEngineId: 'qwen:qwen3-asr-0.6b' }],
  switched('Notice when a meeting starts', { notifyMeetingDetection: false }),
  switched('Remind me before calendar meetings', { notifyCalendarReminders: false }),
  switched('Only meetings with a call link', { notifyCalendarCallsOnly: false }),
  ['Open the meeting panel', [radio('Side')], { meetingHotkeyLayoutMode: 'side-panel' }],
  switched('Identify and label speakers', { speakerDiarizationEnabled: false }),
  ['Speaker detection after the meeting', select('Second'), { postMeetingDiarizerId: 'a:second' }],
  ['Name people from saved voices', select('Never, only suggest'), { speakerAutoApplyThreshold: 0 }],
  switched('Use the assistant', { useDictationAgent: false }),
  switched('Let it see your screen', SEEING),
  switched('Use a separate model for screenshots', { useDictationAgentVisionModel: true }, SEEING),
  ['Write a title for each note', [radio('When I ask')], { autoGenerateNoteTitle: false }],
  switched('Also save notes as files', { noteFilesEnabled: true }),
  ['Saved in', [button('Change')], { noteFilesPath: '/notes' }, { noteFilesEnabled: true }],
  switched('Keep a history of what you dictate', { dataRetentionEnabled: false }),
  ['Delete transcripts after', select('7 days'), { transcriptRetentionDays: 7 }],
  ['Keep dictation audio for', select('Don’t keep it'), { audioRetentionDays: 0 }],
  switched('Keep dictations you cancel', { saveDiscardedTranscriptions: false }),
];

/**
 * The title serves twice, as the query and as the name of the control, which is why `step` is a
 * function of it. “Show” has to be pressed first to reveal the controls.
 */
const detection = (title: string, step: (title: string) => Step, changed: Settings): Case => [
  title,
  [button('Show'), step(title)],
  changed,
];
const toggle = (title: string) => press('switch', title);
/**
 * `number('0.7')('VAD threshold')` becomes a step that enters 0.7 in the spin button of that name.
 */
const number = (text: string) => (title: string) => type(title, text, 'spinbutton');

/**
 * Entered as text but expected as numbers: `'300'` must be stored as 300.
 */
const VOICE_DETECTION: Case[] = [
  detection('Silero VAD for Dictation', toggle, { dictationSileroEnabled: true }),
  detection('Silero VAD for Note Recording', toggle, { noteRecordingSileroEnabled: false }),
  detection('Silero VAD for Meetings', toggle, { meetingSileroEnabled: false }),
  detection('VAD threshold', number('0.7'), { whisperVadThreshold: 0.7 }),
  detection('Minimum speech duration (ms)', number('300'), { whisperVadMinSpeechDurationMs: 300 }),
  detection('Minimum silence duration (ms)', number('400'), { whisperVadMinSilenceDurationMs: 400 }),
  detection('Maximum speech duration (s)', number('60'), { whisperVadMaxSpeechDurationS: 60 }),
  detection('Speech padding (ms)', number('50'), { whisperVadSpeechPadMs: 50 }),
  detection('Samples overlap (s)', number('0.2'), { whisperVadSamplesOverlap: 0.2 }),
];

/** The settings of a job are those of its kind under the job's prefix, as in `uploadWhisperModel`. */
const prefixed = (prefix: string, settings: Record<string, unknown>): Settings =>
  Object.fromEntries(
    Object.entries(settings).map(([name, value]) => [
      prefix ? `${prefix}${name.charAt(0).toUpperCase()}${name.slice(1)}` : name,
      value,
    ]),
  );

/**
 * Confirms the choice in a model sheet. Only the start of the button's name is matched, as the
 * rest differs.
 */
const use = button(/^Use /);

/**
 * Runs the same four choices for one job: three local models and one cloud provider. The empty
 * prefix of dictation leaves the names as they are, while `meeting` turns `whisperModel` into
 * `meetingWhisperModel`.
 */
function speechJob(query: string, link: string, prefix: string): Case[] {
  // `of` puts the job's prefix on both the expected and the given settings, so the cases can be
  // written once without it.
  const [open, of] = [button(link), (settings: Settings) => prefixed(prefix, settings)];
  // Starts with `byok` already stored and does not list it as changed, so a local choice that
  // touched the cloud mode would fail the case.
  const local = (name: RegExp, changed: Settings, given: Settings = {}): Case => [
    query,
    [open, radio(name), use],
    of(changed),
    of({ cloudTranscriptionMode: 'byok', ...given }),
  ];
  return [
    local(/Whisper Small/, { whisperModel: 'small' }),
    local(/Parakeet TDT/, { localTranscriptionProvider: 'nvidia', parakeetModel: 'parakeet-tdt-0.6b-v3' }),
    local(
      /Cohere/,
      { localTranscriptionProvider: 'cohere', cohereModel: 'cohere-transcribe-03-2026' },
      { cohereModel: '' },
    ),
    [
      query,
      [open, radio('Your API key'), radio('Tinfoil'), radio(/Voxtral/), use],
      of({
        transcriptionMode: 'providers',
        useLocalWhisper: false,
        cloudTranscriptionMode: 'byok',
        cloudTranscriptionProvider: 'tinfoil',
        cloudTranscriptionModel: expect.stringContaining('voxtral'),
      }),
    ],
  ];
}

/**
 * Goes as far as the provider and leaves the rest to the caller. The link is that of dictation
 * unless another is passed.
 */
const speechProvider = (name: string, link = 'Change Transcribe') => [
  button(link),
  radio('Your API key'),
  radio(name),
];

/**
 * The cases that do not end with `use` expect the address, region or tenant to be stored as soon
 * as it is entered, without confirming a model. Those that end with it expect the mode and the
 * model to be written together.
 */
const SPEECH_JOBS: Case[] = [
  ...speechJob('How dictation runs', 'Change Transcribe', ''),
  ...speechJob('How a meeting runs', 'Change Live transcript', 'meeting'),
  ...speechJob('Uploaded audio', 'Change Uploads', 'upload'),
  [
    'Uploaded audio',
    [button('Change Uploads'), radio(/Qwen/), use],
    { uploadLocalEngineId: 'qwen:qwen3-asr-0.6b', uploadCloudTranscriptionMode: 'byok' },
  ],
  [
    'Endpoint URL',
    [...speechProvider('Custom'), type('Endpoint URL', ADDRESS)],
    { cloudTranscriptionBaseUrl: ADDRESS },
  ],
  [
    'Uploaded audio',
    [...speechProvider('Custom', 'Change Uploads'), type('Endpoint URL', ADDRESS)],
    { uploadCloudTranscriptionBaseUrl: ADDRESS },
  ],
  ['Data Region', [...speechProvider('Corti'), ...select('EU')], { cortiEnvironment: 'eu' }],
  ['Tenant', [...speechProvider('Corti'), type('Tenant', 'ward')], { cortiTenant: 'ward' }],
  [
    'Server URL',
    [
      button('Change Transcribe'),
      radio('Your server'),
      type('Server URL', ADDRESS),
      type('Model', 'ears'),
      use,
    ],
    {
      transcriptionMode: 'self-hosted',
      useLocalWhisper: false,
      remoteTranscriptionUrl: ADDRESS,
      remoteTranscriptionModel: 'ears',
    },
  ],
];

/**
 * The address is entered under Custom before moving on to Anthropic; expecting it in
 * `cloudBaseUrl` shows that it survives the change of provider.
 */
const IN_CLOUD = [radio('Custom'), type('Endpoint URL', ADDRESS), radio('Anthropic'), radio(/Haiku/), use];
/**
 * Matches any model whose id contains “haiku”, so that a newer release in the list does not break
 * the cases.
 */
const inCloud = { provider: 'anthropic', model: expect.stringContaining('haiku'), cloudBaseUrl: ADDRESS };
/**
 * The cases expect `disableThinking` to become false, so the switch has to start on.
 */
const think = press('switch', 'Disable thinking output');

/** The link is named after whether there is a model to change. */
const openModelOf = (step: string) => button(new RegExp(`^(Change|Choose a model:) ${step}$`));

/**
 * Covers a local model, a cloud provider and a server of one's own for one job. `given` holds what
 * the row itself needs, such as translation being switched on, and keeps its names without the
 * prefix.
 */
function languageJob(query: string, step: string, prefix: string, given: Settings = {}): Case[] {
  const [open, of] = [openModelOf(step), (settings: Record<string, unknown>) => prefixed(prefix, settings)];
  // Spread last, the job's own key wins over `given`. The server case adds a provider and model to
  // this; as they are missing from its expected changes, they must come through untouched.
  const unpaid = { ...given, ...of({ cloudMode: '' }) };
  return [
    [
      query,
      [open, radio(/LFM2.5 1.2B/), use],
      of({ provider: 'liquidai', model: LOCAL_LLM, cloudMode: 'byok' }),
      unpaid,
    ],
    [
      query,
      [open, radio('Your API key'), ...IN_CLOUD],
      of({ mode: 'providers', cloudMode: 'byok', ...inCloud }),
      unpaid,
    ],
    [
      query,
      [open, radio('Your server'), type('Endpoint URL', ADDRESS), think, use],
      of({ mode: 'self-hosted', cloudMode: 'byok', remoteUrl: ADDRESS, disableThinking: false }),
      { ...unpaid, ...of({ provider: 'custom', model: 'brain' }) },
    ],
  ];
}

/**
 * The row for the separate model needs both: screenshots allowed, and a model of their own for
 * them.
 */
const OWN_EYES = { ...SEEING, useDictationAgentVisionModel: true };
const openVision = openModelOf('With a screenshot');

/**
 * The vision cases are written out because their sheet is used without the “Your API key” step,
 * and because the thinking switch is expected to store at once, without `use`.
 */
const LANGUAGE_JOBS: Case[] = [
  ...languageJob('How dictation runs', 'Tidy up', 'cleanup'),
  ...languageJob('How the assistant runs', 'It thinks with', 'dictationAgent'),
  ...languageJob('Translation model', 'Translation', 'translation', TRANSLATING),
  ...languageJob('Summaries and titles', 'Summaries', 'noteFormatting'),
  ...languageJob('Chat', 'Chat', 'chatAgent'),
  [
    'separate model',
    [openVision, ...IN_CLOUD],
    prefixed('dictationAgentVision', { cloudMode: 'byok', ...inCloud }),
    { ...OWN_EYES, dictationAgentVisionCloudMode: '' },
  ],
  [
    'separate model',
    [openVision, think],
    { dictationAgentVisionDisableThinking: false },
    { ...OWN_EYES, dictationAgentVisionProvider: 'custom' },
  ],
];

/**
 * Shared by both tests below, so a row added to one of the tables is run and also counted as
 * covered.
 */
const CASES = [...ROWS, ...VOICE_DETECTION, ...SPEECH_JOBS, ...LANGUAGE_JOBS];

/**
 * The keys are reasons for the reader; the code uses only the lists. Typed as `SettingKey`, a name
 * that has left the settings table fails the type check.
 */
const WITHOUT_A_ROW: Record<string, SettingKey[]> = {
  'on the pages of the dictionary and the integrations': [
    'customDictionary',
    'snippets',
    'gcalAccounts',
    'gcalPrimaryOnly',
    'mcalAccounts',
    'mcalPrimaryOnly',
    'appleCalendarConnected',
  ],
  'remembered by the pickers and the first run': [
    'transcriptionModelByProvider',
    'reasoningModelByProvider',
    'noteFormattingFollowsCleanup',
    'remoteTranscriptionType',
  ],
  'a live meeting cannot use a server of its own': [
    'meetingCloudTranscriptionBaseUrl',
    'meetingRemoteTranscriptionType',
    'meetingRemoteTranscriptionUrl',
  ],
  'stored by earlier versions': [
    'allowOpenAIFallback',
    'allowLocalFallback',
    'fallbackWhisperModel',
    'assemblyAiStreaming',
    'meetingProcessDetection',
    'onboardingUseCases',
    'onboardingUseCaseNote',
  ],
};

/** Of every provider: none can be chosen without. */
const KEYS = Object.fromEntries(
  SECRET_SLOTS.flatMap(({ storeKey, custom }) => (custom ? [] : [[storeKey, 'a key']])),
);

/**
 * Reads the store at the moment of the call, so the same function serves for the state before and
 * after the steps.
 */
const stored = (keys: readonly SettingKey[]) =>
  Object.fromEntries(keys.map((key) => [key, getSettings()[key]]));

// The first two items fill the title, as in `finds "Appearance", and changes theme there and
// nothing else`. The changed names tell apart cases with the same query. The whole row follows as
// the third item, for the test itself.
it.each(CASES.map((row) => [row[0], Object.keys(row[2]).join(', '), row] as const))(
  'finds "%s", and changes %s there and nothing else',
  async (query, _keys, [, steps, changed, given]) => {
    // The names of these two devices are the options that the “Microphone” cases select.
    runOn('linux', ['Built-in Audio', 'USB Desk']);
    // Else the model for notes is written down once the clean-up moves
    const own = { ...KEYS, noteFormattingFollowsCleanup: false };
    // `given` is spread last, so a case can override the shared starting values.
    const shown = showSettings('account', { settings: { ...own, ...given }, answers: ANSWERS });
    // The pickers record the last model of each provider here, which would show up as an extra
    // change in the cases that choose a model.
    const watched = SETTING_KEYS.filter((key) => key !== 'transcriptionModelByProvider');
    // Taken after the given settings are in place, so that they count as the starting point and
    // not as changes.
    const before = stored(watched);
    await shown.user.click(screen.getByPlaceholderText('Search settings'));
    await shown.user.paste(query);
    await shown.user.keyboard('{Enter}');
    // Throwing makes `waitFor` try again, and the final failure names the query. The element is
    // kept, so the steps do not depend on the highlight lasting.
    const place = await waitFor(() => {
      const flashing = document.querySelector<HTMLElement>('.settings-search-hit');
      if (!flashing) throw new Error(`The search for "${query}" led nowhere`);
      return flashing;
    });
    // One after the other, because a step often works on what the one before it has opened.
    for (const step of steps) await step(shown, place);
    // Compares all watched settings, so an unexpected write fails the case just as a missing one
    // does. The wait leaves time for writes that come after the last step.
    await waitFor(() => expect(stored(watched)).toEqual({ ...before, ...changed }));
  },
);

// A new setting fails here until it appears in the changes of a case or is listed in
// `WITHOUT_A_ROW` with a reason.
it('leaves no setting out', () => {
  const covered = [
    ...CASES.flatMap(([, , changed]) => Object.keys(changed)),
    ...Object.values(WITHOUT_A_ROW).flat(),
  ];
  // Comparing with an empty list makes the failure print the names that are not covered.
  expect(SETTING_KEYS.filter((key) => !covered.includes(key))).toEqual([]);
});

import { messageOf } from '../../../shared/messageOf.ts';
import { ensureAgentNameInDictionary } from '../agentName.ts';
import {
  clearMissingLocalModelSelections,
  reconcileRetiredCloudModelSelections,
} from '../languageModelActions.ts';
import type { SettingsKeeper } from '../settingsKeeper.ts';
import type { StoredSettings } from '../table/index.ts';
import { whisperVadConfigOf } from '../table/voiceActivity.ts';
import { hydrateSecrets } from './hydrateSecrets.ts';
import { keepServiceTold } from './keepServiceTold.ts';

type Adoptable = 'dictationKey' | 'voiceAgentKey' | 'translationKey' | 'activationMode' | 'uiLanguage';

/** Takes over what the service has stored, unless the user changes the setting while the service answers. */
async function adopt<Key extends Adoptable>(
  settings: SettingsKeeper,
  key: Key,
  ask: () => Promise<StoredSettings[Key]>,
): Promise<void> {
  const before = settings.state[key];
  const answer = await ask();
  const usable = typeof answer === 'string' && answer !== '' && answer !== before;
  if (usable && settings.state[key] === before) settings.keep({ [key]: answer });
}

/** The database is the authority; a window's own list only fills an empty one. */
async function syncList<Key extends 'customDictionary' | 'snippets'>(
  settings: SettingsKeeper,
  key: Key,
  read: () => Promise<StoredSettings[Key]>,
  write: (list: StoredSettings[Key]) => Promise<unknown>,
): Promise<void> {
  const before = settings.state[key];
  let stored = await read();
  if (stored.length === 0 && before.length > 0) {
    await write(before);
    stored = await read();
  }
  if (stored.length > 0 && settings.state[key] === before) settings.keep({ [key]: stored });
}

/** The assistant's name joins only a dictionary that could be read. */
async function syncDictionary(settings: SettingsKeeper): Promise<void> {
  const { getDictionary, setDictionary } = settings.service;
  await syncList(settings, 'customDictionary', getDictionary, (words) => setDictionary([...words]));
  ensureAgentNameInDictionary(settings);
}

async function reconcileLocalModelSelections(settings: SettingsKeeper): Promise<void> {
  const models = await settings.service.modelGetAll();
  const installed = new Set(models.filter((model) => model.isDownloaded).map(({ id }) => id));
  clearMissingLocalModelSelections(settings, (model) => installed.has(model));
}

const DEFAULT_UPLOAD_ENGINE = 'qwen:qwen3-asr-1.7b';

async function chooseUploadEngine(settings: SettingsKeeper): Promise<void> {
  const chosen = () => settings.storage.getItem('uploadLocalEngineId') !== null;
  if (chosen()) return;
  const engines = await settings.service.listReprocessEngines();
  const engine = engines.find(({ id }) => id === DEFAULT_UPLOAD_ENGINE);
  const usable = engine?.downloaded && !engine.unavailableReason;
  if (usable && settings.state.uploadTranscriptionMode === 'local' && !chosen()) {
    settings.keep({ uploadLocalEngineId: DEFAULT_UPLOAD_ENGINE });
  }
}

/** What a starting window and the service tell each other, in this order, each under the warning of its failure. */
const STEPS: Readonly<Record<string, (settings: SettingsKeeper) => unknown>> = {
  'Failed to hydrate secrets from main process': hydrateSecrets,

  // Notes also change while no control panel has been opened: by sync, by the command line, by the assistant.
  'Failed to resume the Markdown files': ({ service, state }) =>
    state.noteFilesEnabled &&
    service.noteFilesSetEnabled(true, state.noteFilesPath || undefined, { skipRebuild: true }),

  'Failed to sync dictation key on startup': (settings) =>
    settings.state.dictationKey || adopt(settings, 'dictationKey', settings.service.getDictationKey),
  'Failed to sync active dictation key on startup': async (settings) => {
    const activeDictationKey = await settings.service.getActiveDictationKey();
    if (activeDictationKey) settings.show({ activeDictationKey });
  },
  'Failed to sync voice agent hotkey on startup': (settings) =>
    adopt(settings, 'voiceAgentKey', settings.service.getVoiceAgentKey),
  'Failed to sync translation hotkey on startup': (settings) =>
    adopt(settings, 'translationKey', settings.service.getTranslationKey),
  'Failed to sync activation mode on startup': (settings) =>
    adopt(settings, 'activationMode', settings.service.getActivationMode),
  'Failed to sync UI language on startup': (settings) =>
    adopt(settings, 'uiLanguage', settings.service.getUiLanguage),

  'Failed to sync dictionary on startup': syncDictionary,
  'Failed to sync snippets on startup': (settings) => {
    const { getSnippets, setSnippets } = settings.service;
    return syncList(settings, 'snippets', getSnippets, (snippets) => setSnippets([...snippets]));
  },

  'Failed to sync meeting detection preferences on startup': ({ service, state }) =>
    service.meetingDetectionSetPreferences({ processDetection: state.meetingProcessDetection }),
  'Failed to sync notification preferences on startup': ({ service, state }) =>
    service.syncNotificationPreferences({
      notificationsEnabled: state.notificationsEnabled,
      notifyMeetingDetection: state.notifyMeetingDetection,
      notifyCalendarReminders: state.notifyCalendarReminders,
      notifyCalendarCallsOnly: state.notifyCalendarCallsOnly,
    }),

  'Failed to hydrate Apple Calendar connection status': async (settings) => {
    const status = await settings.service.acalGetConnectionStatus();
    settings.keep({ appleCalendarConnected: status.connected });
  },
  'Failed to sync gcal primary-only on startup': ({ service, state }) =>
    service.gcalSetPrimaryOnly(state.gcalPrimaryOnly),
  'Failed to sync mcal primary-only on startup': ({ service, state }) =>
    service.mcalSetPrimaryOnly(state.mcalPrimaryOnly),

  'Failed to sync speaker diarization preference on startup': async (settings) => {
    const { service } = settings;
    await service.setSpeakerDiarizationEnabled(settings.state.speakerDiarizationEnabled);
    await service.setSpeakerMatchThreshold(settings.state.speakerAutoApplyThreshold);
    const { postMeetingEngineId: engineId, postMeetingDiarizerId: diarizerId } = settings.state;
    await service.setPostMeetingEngines({ engineId, diarizerId });
  },
  'Failed to sync whisper VAD config on startup': ({ service, state }) =>
    service.setWhisperVadConfig(whisperVadConfigOf(state)),

  'Failed to replace withdrawn models on startup': reconcileRetiredCloudModelSelections,
  'Failed to reconcile local model selections on startup': reconcileLocalModelSelections,
  'Failed to resolve upload engine default': chooseUploadEngine,
};

async function takeSteps(settings: SettingsKeeper): Promise<void> {
  for (const [failure, step] of Object.entries(STEPS)) {
    try {
      await step(settings);
    } catch (error) {
      const message = messageOf(error);
      settings.log.warn(failure, { error: message }, 'settings');
    }
  }
}

/** Never rejects: a step that fails is logged and the next one runs. */
export function startupExchange(settings: SettingsKeeper): Promise<void> {
  const steps = takeSteps(settings);
  keepServiceTold(settings);
  return steps;
}

import { tmpdir } from 'node:os';
import { version, windowsTrayIdentity } from '../../../package.json';
import type { Scope } from '../../shared/async/scope.ts';
import { singleFlight } from '../../shared/async/singleFlight.ts';
import { MEDIA_PATH } from '../../shared/meetings/mediaAddress.ts';
import type { Platform } from '../../shared/platform.ts';
import type { Shell } from '../../shell/index.ts';
import { createAccount } from '../account/createAccount.ts';
import { createCalendar } from '../calendar/createCalendar.ts';
import type { EnvironmentManager } from '../core/environment/environmentManager.ts';
import { AudioPaths } from '../core/hub/audioPaths.ts';
import { IPCHandlers } from '../core/hub/ipcHandlers.ts';
import { createUploadCancelRegistry } from '../core/hub/uploadCancelRegistry.ts';
import { i18nMain, translate } from '../core/i18nMain.ts';
import { getLinuxSessionInfo } from '../core/linuxSession.ts';
import { debugLogger as logger } from '../core/log/debugLogger.ts';
import { registerLogChannels } from '../core/log/logChannels.ts';
import { getSafeTempDir } from '../core/processes/safeTempDir.ts';
import { createTelemetry } from '../core/telemetry/createTelemetry.ts';
import { createHotkeys } from '../hotkeys/createHotkeys.ts';
import { createIo } from '../io/createIo.ts';
import { createLabels } from '../labels/createLabels.ts';
import { createInsights } from '../labels/insights/createInsights.ts';
import { NoteCache } from '../labels/transcripts/noteCache.ts';
import { createLlm } from '../llm/createLlm.ts';
import { openMeetingAudio } from '../meetings/archive/openMeetingAudio.ts';
import { createMeetingLog, createMeetings, type Meetings } from '../meetings/createMeetings.ts';
import { createProviders } from '../providers/createProviders.ts';
import { createReasoning } from '../reasoning/createReasoning.ts';
import { createSpeakers, type Speakers } from '../speakers/createSpeakers.ts';
import { createCloudSpeech } from '../speech/cloud/createCloudSpeech.ts';
import { createSpeech } from '../speech/createSpeech.ts';
import { keepRecordingsSafe } from '../speech/keepRecordingsSafe.ts';
import { SoundServerWatch } from '../speech/microphone/soundServerWatch.ts';
import { createDictationPreview } from '../speech/preview/dictationPreview.ts';
import { registerRetryChannel } from '../speech/retryTranscription.ts';
import { registerVoiceDraftChannels } from '../speech/voiceDrafts.ts';
import { createStorage } from '../storage/createStorage.ts';
import { createSync, type Sync } from '../sync/createSync.ts';
import { createTextInsertion } from '../text/createTextInsertion.ts';
import { LearnedCorrections } from '../text/learning/learnedCorrections.ts';
import { registerTextChannels } from '../text/textChannels.ts';
import { resolveTrayIdentity } from '../tray/trayIdentity.ts';
import { TrayManager } from '../tray/trayManager.ts';
import { createUpdates } from '../updates/createUpdates.ts';
import { registerAssistantChannels } from '../windows/assistant/assistantChannels.ts';
import { createAutoStart } from '../windows/autostart/createAutoStart.ts';
import { relaunch } from '../windows/autostart/relaunch.ts';
import { registerOnboardingChannels } from '../windows/onboarding/onboardingChannels.ts';
import { registerWindowChannels } from '../windows/windowChannels.ts';
import { WindowManager } from '../windows/windowManager.ts';
import { registerAccessChannels } from './access/accessChannels.ts';
import { openSystemSettings } from './access/systemSettings.ts';
import type { Background } from './background.ts';
import { registerAcknowledgementChannels } from './channels/acknowledgementChannels.ts';
import { registerApplicationChannels } from './channels/applicationChannels.ts';
import { registerPreferenceChannels } from './channels/preferenceChannels.ts';
import { eraseLocalData } from './erase/eraseLocalData.ts';
import type { PageRoutes } from './pageRoutes.ts';

export interface ApplicationNeeds {
  userData: string;
  environment: EnvironmentManager;
  background: Background;
  shell: Shell;
  routes: PageRoutes;
  scope: Scope;
  quit(): void;
}

export type Application = ReturnType<typeof buildApplication>;

/** Builds each part that works with windows, once, top to bottom. No window opens yet. */
export function buildApplication({
  userData,
  environment,
  background,
  shell,
  routes,
  scope,
  quit,
}: ApplicationNeeds) {
  const platform = process.platform as Platform;
  const desktop = { platform, session: getLinuxSessionInfo() };

  const audioPaths = new AudioPaths([tmpdir(), getSafeTempDir(), userData]);
  const hub = new IPCHandlers({ logger, shell, audioPaths });
  const { push } = hub;
  const { sidecars } = background;
  const telemetry = createTelemetry({ userData, version, hub, shell, sidecars, logger });
  const text = scope.own(createTextInsertion({ platform, session: getLinuxSessionInfo, shell, logger }));
  const target = text.monitor;
  const windows = scope.own(new WindowManager({ userData, shell, desktop, target, push, translate, logger }));

  const hotkeys = scope.own(
    createHotkeys({
      platform,
      userData,
      shell,
      settings: environment,
      input: windows.input,
      pill: windows.pill,
      controlPanel: () => windows.controlPanel.window,
      agentPill: windows.agentPill,
      captureTarget: () => text.captureTarget(),
      isAccessibilityTrusted: () => text.accessibility.check(true),
      watchHelperProcess: telemetry.watchHelperProcess,
      startManualMeeting: (): Promise<void> => meetings.startManualMeeting(),
      hub,
      translate,
      logger,
    }),
  );

  windows.pill.on('page-gone', () => hotkeys.presses.resetPushToTalk());

  const tray = new TrayManager({
    platform,
    shell,
    windows,
    presses: hotkeys.presses,
    translate,
    logger,
    quit,
    identity: resolveTrayIdentity({ platform, channel: process.env.ORVANE_CHANNEL, windowsTrayIdentity }),
  });
  const autoStart = createAutoStart({ platform, hub, logger });
  const updates = scope.own(
    createUpdates({
      platform,
      userData,
      version,
      hub,
      isBusy: (): boolean => windows.input.now.lifecycle !== 'idle' || meetings.isBusy(),
      relaunch: () => relaunch(quit),
      logger,
    }),
  );

  const localModels = {
    ...background,
    logger,
    userData,
    environment,
    hub,
    controlPanel: () => windows.controlPanel.window,
    watchHelperProcess: telemetry.watchHelperProcess,
    trackTelemetry: (event: 'model_downloaded', facts: { model_id: string }) => telemetry.track(event, facts),
  };
  const speech = createSpeech({
    ...localModels,
    version,
    openPath: (path) => shell.openPath(path),
    graphics: () => shell.graphics(),
    restartLanguageModelServer: (): Promise<void> => llm.inference.restartServer(),
  });
  const llm = createLlm({ ...localModels, downloads: speech.downloads, vulkanPack: speech.llamaVulkanPack });
  const secrets = environment.crypto;
  const { openExternalUrl } = windows;
  const account = scope.own(
    createAccount({ userData, version, platform, hub, secrets, openExternalUrl, logger }),
  );
  const providers = scope.own(
    createProviders({
      userData,
      hub,
      environment,
      orvaneCloud: account.proxyHooks(),
      fetch: llm.fetch,
      logger,
    }),
  );

  const { previews } = windows;
  const cloudSpeech = scope.own(createCloudSpeech({ hub, providers, audioPaths, previews, logger }));
  scope.own(createDictationPreview(hub, { ...speech, previews, logger }));

  const meetingLog = createMeetingLog(userData);
  const meetingAudio = openMeetingAudio({ userData, log: meetingLog, logger });
  const transcriptBusyState = (noteId: number) => meetings.postMeeting.queue.transcriptBusyState(noteId);
  const noteCache = new NoteCache(background.database);
  const labels = scope.own(createLabels({ ...localModels, noteCache, vectors: llm.vectors }));
  const storage = scope.own(
    createStorage({
      database: background.database,
      userData,
      hub,
      vectors: llm.vectors,
      meetingAudio,
      labels,
      meetings: { transcriptBusyState, participantsChanged: (note) => speakers.participantsChanged(note) },
      account,
      canDeleteFolder: (folderId) => sync.canDeleteFolder(folderId),
      pill: () => windows.pill.window,
      shell,
      translate,
      logger,
    }),
  );

  createInsights({
    hub,
    platform,
    database: background.database,
    noteCache,
    rebuildCounters: storage.rebuildCounters,
  });

  createReasoning({
    routes,
    desktop,
    hub,
    shell,
    providers,
    target,
    database: background.database,
    windows,
    logger,
    openScreenRecordingSettings: () =>
      openSystemSettings('screenRecording', {
        platform,
        logger,
        translate,
        openExternal: (url) => shell.openExternal(url),
      }),
  });
  const uploadCancels = createUploadCancelRegistry();
  const namesChanged = labels.noteChanged;
  const speakers: Speakers = scope.own(
    createSpeakers({
      ...localModels,
      audioPaths,
      uploadCancels,
      readAudioMeta: (noteId) => meetingAudio.read(noteId),
      transcriptBusyState,
      namesChanged,
    }),
  );
  const calendar = scope.own(
    createCalendar({
      ...localModels,
      platform,
      shell,
      calendars: background.database.calendars,
      crypto: environment.crypto,
      openExternalUrl: windows.openExternalUrl,
    }),
  );
  const meetings: Meetings = scope.own(
    createMeetings({
      windows,
      reminders: calendar.reminders,
      ...localModels,
      platform,
      shell,
      speech,
      cloud: cloudSpeech,
      speakers,
      archive: meetingAudio,
      notes: storage.notes,
      namesChanged,
      trackTelemetry: (event, facts) => telemetry.track(event, facts),
      translate,
      log: meetingLog,
    }),
  );
  routes.add(MEDIA_PATH, meetings.postMeeting.serveMedia);
  const io = scope.own(
    createIo({
      ...localModels,
      ...storage.notes,
      trash: storage.trash.trash,
      dictations: storage.archive,
      vectors: llm.vectors,
      platform,
      version,
      uiLanguage: () => i18nMain.language,
      shell,
      audioPaths,
      uploadCancels,
      archive: meetingAudio,
      meetings,
      speakers,
      cloudSpeech,
      namesChanged,
      translate,
    }),
  );

  const sync: Sync = scope.own(
    createSync({
      userData,
      hub,
      account,
      secrets,
      database: background.database,
      effects: storage.notes.effects,
      labels,
      isTranscriptLocked: (noteId) => transcriptBusyState(noteId) !== null,
      dialogs: shell.dialogs,
      translate,
      logger,
    }),
  );

  registerRetryChannel(hub, { ...storage, ...speech, cloud: cloudSpeech, logger });

  keepRecordingsSafe({
    userData,
    history: background.database.history,
    archive: storage.archive,
    pill: windows.pill,
    hub,
    logger,
  });
  const soundServer = scope.own(new SoundServerWatch({ platform, pages: shell.sound, logger }));

  registerWindowChannels(hub, { windows, settings: environment });
  registerAssistantChannels(hub, { windows, presses: hotkeys.presses });
  registerOnboardingChannels(hub, { shell, windows, presses: hotkeys.presses, logger });
  const corrections = new LearnedCorrections({
    monitor: text.monitor,
    dictionary: background.database.dictionary,
    push,
    showPill: () => windows.pill.showDictationPanel(),
    logger,
  });
  registerTextChannels(hub, {
    text,
    corrections: scope.own(corrections),
    pill: () => windows.pill.window,
    windows: () => shell.windows,
    isOnboardingDemoActive: () => windows.input.now.onboardingDemoKind !== null,
  });
  registerAccessChannels(hub, {
    ...meetings.systemAudio,
    platform,
    logger,
    translate,
    openExternal: (url) => shell.openExternal(url),
  });
  registerApplicationChannels(hub, {
    version,
    openExternalUrl: windows.openExternalUrl,
    relaunch: () => {
      updates.deferInstallOnQuit();
      relaunch(quit);
    },
    eraseLocalData: singleFlight(() =>
      eraseLocalData({
        ...speech,
        llm,
        meetings,
        calendar,
        sync,
        speakers,
        onnx: background.onnx,
        userData,
        database: background.database,
        environment,
        autoStart,
        clearPageStorage: () => shell.clearStorage(),
        logger,
      }),
    ),
  });
  registerPreferenceChannels(hub, {
    environment,
    logger,
    servers: { whisper: speech.whisper, parakeet: speech.parakeet, llama: llm.inference },
    isMeetingRunning: meetings.isRunning,
    refreshLocalizedUi: () => {
      windows.refreshLocalizedUi();
      tray.updateTrayMenu();
    },
  });
  registerAcknowledgementChannels(hub, { openPath: (path) => shell.openPath(path) });
  registerVoiceDraftChannels(hub);
  registerLogChannels(hub, {
    userData,
    logger,
    settingsFile: environment.file,
    openPath: (path) => shell.openPath(path),
  });
  scope.onStop(() => windows.controlPanel.letPageSave());
  // The first to hear of the end: every helper and every page is closed on purpose from then on.
  scope.onStop(() => telemetry.beginTelemetryShutdown());
  return {
    hub,
    io,
    calendar,
    account,
    sync,
    windows,
    hotkeys,
    text,
    speech,
    llm,
    storage,
    speakers,
    meetings,
    soundServer,
    tray,
    autoStart,
    updates,
    telemetry,
  };
}

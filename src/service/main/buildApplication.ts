import type { Scope } from '../../shared/async/scope.ts';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import { MEDIA_PATH } from '../../shared/meetings/mediaAddress.ts';
import { createAccount } from '../account/createAccount.ts';
import { createCalendar } from '../calendar/createCalendar.ts';
import { createHotkeys, type Hotkeys } from '../hotkeys/createHotkeys.ts';
import { createInsights } from '../insights/createInsights.ts';
import { createIo } from '../io/createIo.ts';
import { createLabels } from '../labels/createLabels.ts';
import { createLlm } from '../llm/createLlm.ts';
import { openMeetingAudio } from '../meetings/archive/openMeetingAudio.ts';
import { createMeetingLog, createMeetings, type Meetings } from '../meetings/createMeetings.ts';
import { createProviders, type Providers } from '../providers/createProviders.ts';
import { createReasoning } from '../reasoning/createReasoning.ts';
import { createSpeakers, type Speakers } from '../speakers/createSpeakers.ts';
import { createDictation } from '../speech/createDictation.ts';
import { createSpeech } from '../speech/createSpeech.ts';
import { createStorage } from '../storage/createStorage.ts';
import { watchDatabaseFile } from '../storage/replacedDatabase.ts';
import { createSync, type Sync } from '../sync/createSync.ts';
import { createText, type Text } from '../text/createText.ts';
import { NoteCache } from '../transcripts/noteCache.ts';
import { createTray } from '../tray/createTray.ts';
import type { TrayManager } from '../tray/trayManager.ts';
import { createUpdates } from '../updates/createUpdates.ts';
import { createWindows } from '../windows/createWindows.ts';
import { createAutoStart } from '../windows/launch/createAutoStart.ts';
import { followScale } from '../windows/launch/followScale.ts';
import { relaunch, relaunchAsItStands } from '../windows/launch/relaunch.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { openSystemSettings } from './access/systemSettings.ts';
import type { Ground } from './ground.ts';

export type Application = ReturnType<typeof buildApplication>;

/** Builds each area once, top to bottom. One that needs a later one gets a function that asks it. No window opens yet. */
export function buildApplication(given: Ground, scope: Scope) {
  const own = scope.own.bind(scope);
  const text: Text = own(
    createText({
      ...given,
      session: () => getLinuxSessionInfo(process.env),
      windows: () => windows,
      knownWords: () => speech.whisper.knownWords(),
      isHotkeyHeld: () => hotkeys.presses.isHotkeyHeld(),
    }),
  );
  const target = text.monitor;
  const windows: WindowManager = own(
    createWindows({
      ...given,
      target,
      leaveNotifications: text.leaveNotifications,
      presses: () => hotkeys.presses,
      isInTray: () => tray.isShown,
      isMeetingRecorded: () => meetings.isRunning(),
    }),
  );
  const { pill, input, agentPill, openExternalUrl } = windows;
  const ground = { ...given, windows, openExternalUrl, controlPanel: () => windows.controlPanel.window };
  const hotkeys: Hotkeys = own(
    createHotkeys({
      ...ground,
      settings: ground.environment,
      input,
      pill,
      agentPill,
      captureTarget: text.captureTarget,
      areOwnKeysHeard: () => text.keyboard.isHeard,
      isAccessibilityTrusted: () => text.accessibility.checkAccessibilityPermissions(true),
      startManualMeeting: () => meetings.startManualMeeting(),
    }),
  );
  pill.on('page-gone', () => hotkeys.presses.resetPushToTalk());
  const tray: TrayManager = createTray({ ...ground, presses: hotkeys.presses });
  const autoStart = createAutoStart(ground);
  const isBusy = (): boolean => input.isDictationActive() || meetings.isBusy();
  /** Nobody asks for another package's turn, so it takes no answer away. */
  const isAwaited = () => ground.hub.isAsked || providers.isAsked() || input.now.assistantPanelOpen;
  const startAgain = () => relaunchAsItStands(ground);
  /** Whoever is typing there would write the rest of the sentence into the program behind it. */
  const hasKeyboard = () => ground.shell.windows.some(({ focused }) => focused);
  const isWatched = () => isAwaited() || hasKeyboard();
  const returnToPage = () => void windows.controlPanel.letPageReturn().then(startAgain);
  const updates = own(
    createUpdates({
      ...ground,
      isBusy,
      isAwaited: isWatched,
      relaunch: () => void windows.controlPanel.letPageReturn().then(() => relaunch(ground)),
      relaunchAsItStands: returnToPage,
    }),
  );
  own(followScale({ ...ground, isBusy: () => isBusy() || isWatched(), startAgain: returnToPage }));
  own(watchDatabaseFile({ ...ground, isBusy: () => isBusy() || isAwaited(), startAgain }));

  const restartLanguageModelServer = (): Promise<void> => llm.inference.restartServer();
  const speech = createSpeech({ ...ground, restartLanguageModelServer });
  const llm = createLlm({ ...ground, downloads: speech.downloads, vulkanPack: speech.llamaVulkanPack });
  const { vectors } = llm;
  const account = own(createAccount(ground));
  const providers: Providers = own(
    createProviders({ ...ground, orvaneCloud: account.proxyHooks(), fetch: llm.fetch }),
  );
  const openScreenRecordingSettings = () => openSystemSettings('screenRecording', ground);
  createReasoning({ ...ground, providers, target, openScreenRecordingSettings });

  const log = createMeetingLog(ground.userData);
  const archive = openMeetingAudio({ ...ground, log });
  const isTranscriptLocked = (noteId: number) => meetings.postMeeting.queue.locksTranscript(noteId);
  const noteCache = new NoteCache(ground.database);
  const labels = own(createLabels({ ...ground, noteCache, vectors }));
  const storage = own(
    createStorage({
      ...ground,
      vectors,
      labels,
      account,
      meetingAudio: archive,
      meetings: {
        isTranscriptLocked,
        isNoteRecording: (noteId) => meetings.isNoteRecording(noteId),
        participantsChanged: (note) => speakers.participantsChanged(note),
      },
      noteRestored: (noteId) => meetings.postMeeting.queue.noteRestored(noteId),
      canDeleteFolder: (folderId) => sync.canDeleteFolder(folderId),
      pill: () => pill.window,
    }),
  );
  const { notes, rebuildCounters } = storage;
  createInsights({ ...ground, account, noteCache, rebuildCounters });
  const dictation = createDictation({ ...ground, speech, providers, storage }, scope);
  const { cloud } = dictation;

  const forNotes = { ...ground, archive, namesChanged: labels.noteChanged };
  const readAudioMeta = (noteId: number) => archive.read(noteId);
  const speakers: Speakers = own(createSpeakers({ ...forNotes, readAudioMeta, isTranscriptLocked }));
  const { calendars } = ground.database;
  const calendar = own(createCalendar({ ...ground, calendars, crypto: ground.secrets }));
  const { reminders } = calendar;
  const meetings: Meetings = own(
    createMeetings({
      ...forNotes,
      ...{ reminders, speech, cloud, speakers, notes, log },
      recordedChanged: tray.setMeetingRecorded,
      restoreNote: (noteId) => storage.trash.trash.restoreNoteInternal(noteId),
    }),
  );
  ground.routes.add(MEDIA_PATH, meetings.postMeeting.serveMedia);
  const stored = { ...notes, trash: storage.trash.trash, dictations: storage.archive };
  const io = own(createIo({ ...forNotes, ...stored, vectors, meetings, speakers, cloudSpeech: cloud }));
  const sync: Sync = own(
    createSync({
      ...ground,
      account,
      labels,
      effects: notes.effects,
      meetings: meetings.postMeeting,
      dialogs: ground.shell.dialogs,
      isTranscriptLocked,
    }),
  );

  scope.onStop(() => windows.controlPanel.letPageSave());
  // The first to hear of the end: every helper and every page is closed on purpose from then on.
  scope.onStop(() => ground.telemetry.beginTelemetryShutdown());
  const desktop = { text, windows, hotkeys, tray, autoStart, updates };
  return { ...desktop, speech, llm, account, storage, dictation, speakers, calendar, meetings, io, sync };
}

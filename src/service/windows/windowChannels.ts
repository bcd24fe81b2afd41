import { dictationMembers } from '../../shared/bridge/dictation.ts';
import { bridgeTable } from '../../shared/bridge/index.ts';
import { only } from '../../shared/bridge/member.ts';
import { noteNavigationMembers } from '../../shared/bridge/notes.ts';
import { windowPreferenceMembers } from '../../shared/bridge/preferences.ts';
import { screenContextMembers } from '../../shared/bridge/systemAccess.ts';
import { controlPanelMembers, pillMembers } from '../../shared/bridge/windows.ts';
import type { Logger } from '../../shared/logger.ts';
import { textOf } from '../../shared/looseJson.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { Hub } from '../core/hub/hub.ts';
import { registerMeetingPromptChannels } from './meetingPrompt/meetingPromptChannels.ts';
import type { WindowManager } from './windowManager.ts';

export interface WindowChannelNeeds {
  windows: WindowManager;
  settings: {
    getFloatingIconAutoHide(): boolean;
    saveFloatingIconAutoHide(enabled: boolean): unknown;
    getPanelStartPosition(): string;
    savePanelStartPosition(position: string): unknown;
    getStartMinimized(): boolean;
    saveStartMinimized(enabled: boolean): unknown;
  };
  logger: Pick<Logger, 'info'>;
}

type PillMembers = Omit<
  typeof pillMembers,
  'setAssistantPanelOpen' | 'setAssistantPanelBusy' | 'setNotificationInteractivity'
>;

export function registerWindowChannels(hub: Hub, { windows, settings, logger }: WindowChannelNeeds): void {
  const { pill, controlPanel, input, screenReader } = windows;
  const { placement } = pill;
  const isPill = (window: ShellWindow) => window === pill.window;

  hub.handle<PillMembers>(pillMembers, {
    hideWindow: () => pill.hideDictationPanel(),
    showDictationPanel: () => pill.showDictationPanel({ reposition: true }),
    tellScreenReader: (_from, notice) => screenReader.tell(notice),
    isScreenReaderOn: screenReader.isOn,
    startWindowDrag: () => placement.startWindowDrag(),
    // It ends by itself, when the button is up
    stopWindowDrag: () => ({ success: true }),
    getMainWindowHorizontalDirection: () => placement.getMainWindowHorizontalDirection(),
    ackMainWindowResizeMask: (_from, token) => placement.acknowledgeResizeMask(token),
    setMainWindowInteractivity: (_from, interactive) => {
      pill.setMainWindowInteractivity(Boolean(interactive));
      return { success: true };
    },
    setMainWindowInputRegion: (from, region) => (isPill(from) ? pill.setMainWindowInputRegion(region) : null),
    resizeMainWindow: (_from, sizeKey) => placement.resizeMainWindow(sizeKey),
    resizeAssistantWindowToContent: (_from, height) => placement.resizeAssistantWindowToContent(height),
    resizeDictationErrorWindowToContent: (_from, height) =>
      placement.resizeDictationErrorWindowToContent(height),
  });

  registerMeetingPromptChannels(hub, windows.meetingPrompt);

  hub.handle(controlPanelMembers, {
    windowMinimize: () => controlPanel.window?.minimize(),
    windowMaximize: () => {
      const { window } = controlPanel;
      if (window?.maximized) window.unmaximize();
      else window?.maximize();
    },
    windowClose: () => controlPanel.window?.close(),
    windowIsMaximized: () => controlPanel.window?.maximized ?? false,
    snapToMeetingMode: () => controlPanel.snapControlPanelToMeetingMode(),
    restoreFromMeetingMode: () => {
      windows.emit('meeting-mode-left');
      return controlPanel.restoreControlPanelFromMeetingMode();
    },
    openPanelSettings: (_from, section) => controlPanel.openSettings(textOf(section) || undefined),
    getPendingSettings: controlPanel.consumePendingSettings,
    startControlPanelDrag: () => controlPanel.startControlPanelDrag(),
    stopControlPanelDrag: () => ({ success: true }),
  });

  hub.handle(only(noteNavigationMembers, 'getPendingNoteNavigation'), {
    getPendingNoteNavigation: controlPanel.consumePendingNoteNavigation,
  });
  hub.handle(only(bridgeTable, 'getPendingMeetingNoteNavigation'), {
    getPendingMeetingNoteNavigation: controlPanel.consumePendingMeetingNoteNavigation,
  });

  hub.handle<Pick<typeof dictationMembers, 'dictationLifecycleStateChanged'>>(dictationMembers, {
    dictationLifecycleStateChanged: (from, state, kind) => {
      if (isPill(from)) input.setDictationLifecycleState(state, kind);
    },
  });

  hub.handle<Pick<typeof screenContextMembers, 'setScreenContextEnabled'>>(screenContextMembers, {
    setScreenContextEnabled: (_from, enabled) => {
      pill.setScreenContextProtection(Boolean(enabled));
      return { success: true };
    },
  });

  // Each window that opens says what it has, and a pill that stands where the user put it must stay there
  hub.handle(windowPreferenceMembers, {
    notifyFloatingIconAutoHideChanged: (_from, enabled) => {
      if (enabled === settings.getFloatingIconAutoHide()) return;
      pill.setFloatingIconAutoHide(enabled);
      settings.saveFloatingIconAutoHide(enabled);
      hub.push.to(pill.window, 'onFloatingIconAutoHideChanged', enabled);
    },
    notifyPanelStartPositionChanged: (_from, position) => {
      if (position === settings.getPanelStartPosition()) return;
      void placement.setPanelStartPosition(position);
      settings.savePanelStartPosition(position);
    },
    notifyStartMinimizedChanged: (_from, enabled) => {
      if (enabled === settings.getStartMinimized()) return;
      logger.info('Start minimized changed', { enabled });
      settings.saveStartMinimized(enabled);
    },
  });
}

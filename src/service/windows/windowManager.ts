import { EventEmitter } from 'node:events';
import type { Logger } from '../../shared/logger.ts';
import type { Translate } from '../../shared/translate.ts';
import type { OperatingSystem, Shell, ShellEvents } from '../../shell/index.ts';
import type { Push } from '../core/hub/hub.ts';
import { AgentPillWindow } from './assistant/agentPillWindow.ts';
import { DesktopNotices } from './desktopNotices.ts';
import { createExternalUrlOpener, type OpenExternalUrl } from './externalUrlOpener.ts';
import { InputState } from './inputState.ts';
import { LoadFailureDialog } from './loadFailureDialog.ts';
import { MeetingPromptWindow } from './meetingPrompt/meetingPromptWindow.ts';
import { MenuManager } from './menuManager.ts';
import { ControlPanelWindow } from './panel/controlPanelWindow.ts';
import type { DictationTarget } from './pill/pillPlacement.ts';
import { PillWindow } from './pill/pillWindow.ts';
import { ScreenReader } from './pill/screenReader.ts';
import { TranscriptionPreviews } from './transcriptionPreviews.ts';
import type { Desktop } from './windowConfig.ts';

export interface WindowManagerNeeds extends Pick<OperatingSystem, 'setApplicationMenu'> {
  shell: Pick<Shell, 'open' | 'displays' | 'dialogs' | 'openExternal'> &
    Pick<EventEmitter<ShellEvents>, 'on'>;
  /** Keeps the bounds of the control panel. */
  userData: string;
  desktop: Desktop;
  target: DictationTarget;
  push: Push;
  translate: Translate;
  logger: Logger;
  /** Only where the desktop has one. */
  setDockIcon?(visible: boolean): void;
  isInTray?(): boolean;
  isMeetingRecorded?(): boolean;
  /** Has the program in front get the keys again. */
  leaveNotifications?(): Promise<void>;
}

/** Owns every window, and the facts that decide whether an input may reach the pill. */
export class WindowManager extends EventEmitter<{ 'meeting-mode-left': [] }> {
  readonly input = new InputState();
  readonly pill: PillWindow;
  readonly agentPill: AgentPillWindow;
  readonly previews: TranscriptionPreviews;
  readonly controlPanel: ControlPanelWindow;
  readonly meetingPrompt: MeetingPromptWindow;
  readonly screenReader: ScreenReader;
  /** Of meetings: their user looks at a call, or at nothing of this computer. */
  readonly meetingNotices = new DesktopNotices({});
  readonly openExternalUrl: OpenExternalUrl;
  readonly #menus: MenuManager;

  constructor(needs: WindowManagerNeeds) {
    super();
    const { shell, desktop, translate, logger } = needs;
    this.openExternalUrl = createExternalUrlOpener({ shell, platform: desktop.platform, logger });
    this.screenReader = new ScreenReader(needs);
    const loadFailureDialog = new LoadFailureDialog(shell.dialogs, translate);
    this.#menus = new MenuManager({
      ...needs,
      platform: desktop.platform,
      openExternalUrl: this.openExternalUrl,
      openSettings: () => void this.controlPanel.openSettings(),
    });
    const menus = this.#menus;
    const common = { ...needs, loadFailureDialog, menus, openExternalUrl: this.openExternalUrl };
    this.pill = new PillWindow({ ...common, input: this.input });
    const beside = { ...needs, pill: this.pill, input: this.input };
    this.agentPill = new AgentPillWindow(beside);
    this.previews = new TranscriptionPreviews({ ...beside, agentPill: () => this.agentPill.ready });
    this.controlPanel = new ControlPanelWindow(common);
    this.meetingPrompt = new MeetingPromptWindow({ ...needs, input: this.input });
    shell.on('opened', (window) => {
      window.on('navigate', (url) => logger.debug('Blocked navigation', { url }, 'window'));
      window.on('new-window', (url) => logger.debug('Blocked window.open', { url }, 'window'));
      // It would lie over what its user has come for
      window.on('focus', () => window === this.controlPanel.window && this.meetingNotices.tell(null));
    });
  }

  /** The menus take up the new interface language. */
  refreshLocalizedUi(): void {
    this.#menus.refresh();
  }

  async stop(): Promise<void> {
    this.meetingPrompt.dismissMeetingNotification();
    await Promise.all([this.screenReader.stop(), this.meetingNotices.stop(), this.controlPanel.stop()]);
  }
}

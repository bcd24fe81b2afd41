import type { EventEmitter } from 'node:events';
import type { Platform } from '../../shared/platform.ts';
import type { Shell, ShellEvents } from '../../shell/index.ts';
import type { ControlPanelWindow } from '../windows/panel/controlPanelWindow.ts';
import type { PillWindow } from '../windows/pill/pillWindow.ts';

interface ShellEventNeeds {
  platform: Platform;
  shell: Pick<Shell, 'windows'> & Pick<EventEmitter<ShellEvents>, 'on'>;
  pill: Pick<PillWindow, 'createMainWindow' | 'enforceMainWindowOnTop'>;
  controlPanel: Pick<ControlPanelWindow, 'createControlPanelWindow'>;
  /** The user has turned to one of the windows. */
  onFocus(): void;
  quit(): void;
  isEnding(): boolean;
  /** Once this process has ended. */
  startAgain(): void;
}

/** Brings the windows back when the user asks for the application again, and ends it with its last window. */
export function answerShellEvents({
  platform,
  shell,
  pill,
  controlPanel,
  onFocus,
  quit,
  isEnding,
  startAgain,
}: ShellEventNeeds): void {
  async function comeForward(): Promise<void> {
    if (isEnding()) return startAgain();
    await pill.createMainWindow();
    pill.enforceMainWindowOnTop();
    await controlPanel.createControlPanelWindow();
  }
  shell.on('second-launch', comeForward);
  shell.on('activate', comeForward);
  shell.on('opened', (window) => {
    window.on('focus', onFocus);
    window.once('closed', () => {
      // On macOS it lives on in the menu bar
      if (shell.windows.length === 0 && platform !== 'darwin') quit();
    });
  });
}

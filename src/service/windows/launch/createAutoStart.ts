import { homedir } from 'node:os';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Shell } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { applicationFolders } from '../../core/processes/applicationFolders.ts';
import { findApplicationIcon } from '../applicationIcon.ts';
import { AutoStart } from './autoStart.ts';
import { registerAutoStartChannels } from './autoStartChannels.ts';
import { resolveLaunchCommand } from './launchCommand.ts';
import { LinuxAutostart } from './linuxAutostart.ts';

interface Needs {
  platform: Platform;
  shell: Pick<Shell, 'system'>;
  hub: Hub;
  logger: Logger;
}

/** Launch at login for the program that runs here. */
export function createAutoStart(needs: Needs): AutoStart {
  const { env, execPath, argv } = process;
  const { source } = applicationFolders();
  const command = resolveLaunchCommand({ env, execPath, script: argv[1] ?? '', source });
  const linux = new LinuxAutostart({ command, env, home: homedir(), icon: findApplicationIcon() });
  const loginItems = needs.shell.system.loginItemsOf?.(command);
  const autoStart = new AutoStart({ ...needs, argv, linux, loginItems });
  registerAutoStartChannels(needs.hub, { ...needs, autoStart });
  return autoStart;
}

import { homedir } from 'node:os';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { applicationFolders } from '../../core/processes/applicationFolders.ts';
import { findApplicationIcon } from '../applicationIcon.ts';
import { AutoStart } from './autoStart.ts';
import { registerAutoStartChannels } from './autoStartChannels.ts';
import { resolveLaunchCommand } from './launchCommand.ts';
import { LinuxAutostart } from './linuxAutostart.ts';

/** Launch at login for the program that runs here. */
export function createAutoStart(needs: { platform: Platform; hub: Hub; logger: Logger }): AutoStart {
  const { env, execPath, argv } = process;
  const { source } = applicationFolders();
  const command = resolveLaunchCommand({ env, execPath, script: argv[1] ?? '', source });
  const linux = new LinuxAutostart({ command, env, home: homedir(), icon: findApplicationIcon() });
  const autoStart = new AutoStart({ ...needs, argv, linux });
  registerAutoStartChannels(needs.hub, { ...needs, autoStart });
  return autoStart;
}

import { cliInstallerMembers } from '../../../shared/bridge/application.ts';
import type { CliInstallResult } from '../../../shared/bridge/applicationRecords.ts';
import type { Logger } from '../../../shared/logger.ts';
import type { Platform } from '../../../shared/platform.ts';
import type { Clipboard } from '../../../shell/index.ts';
import type { Hub } from '../../core/hub/hub.ts';
import { toIpcFailure } from '../../core/hub/ipcFailure.ts';

export interface InstallerNeeds {
  hub: Hub;
  platform: Platform;
  shell: { clipboard: Pick<Clipboard, 'write'> };
  logger: Logger;
}

const SCOPE = 'cli-installer';

const loadInstaller = () => import('./installer/cliInstaller.ts');

/** Nothing is remembered: each request looks at the machine again. */
export function registerCliInstallerChannels({ hub, platform, shell, logger }: InstallerNeeds): void {
  const status = () => loadInstaller().then(({ getStatus, thisMachine }) => getStatus(thisMachine(platform)));

  async function perform(action: 'install' | 'uninstall'): Promise<CliInstallResult> {
    try {
      const installer = await loadInstaller();
      await installer[action](installer.thisMachine(platform));
      const after = await status();
      logger.info(`CLI ${action}ed`, { target: after.target }, SCOPE);
      return { success: true, status: after };
    } catch (failure) {
      const { error, code = 'failed' } = toIpcFailure(failure);
      logger.warn('CLI install action failed', { error }, SCOPE);
      return { success: false, code, error, status: await status().catch(() => null) };
    }
  }

  hub.handle(cliInstallerMembers, {
    cliInstallStatus: status,
    cliInstall: () => perform('install'),
    cliUninstall: () => perform('uninstall'),
    async cliCopyMcpConfig() {
      const config = JSON.stringify((await status()).mcpConfig, null, 2);
      await shell.clipboard.write({ text: config });
      return { success: true, config };
    },
  });
}

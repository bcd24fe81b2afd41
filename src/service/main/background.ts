import { version } from '../../../package.json';
import type { Scope } from '../../shared/async/scope.ts';
import { systemLocale } from '../../shared/systemLocale.ts';
import type { EnvironmentManager } from '../core/environment/environmentManager.ts';
import { changeLanguage } from '../core/i18nMain.ts';
import { debugLogger as logger } from '../core/log/debugLogger.ts';
import { trustSystemAuthorities } from '../core/network/systemAuthorities.ts';
import { followSystemProxy } from '../core/network/systemProxy.ts';
import { OnnxWorkerClient } from '../core/onnx/onnxWorkerClient.ts';
import { applicationFolders } from '../core/processes/applicationFolders.ts';
import { SidecarPidFiles } from '../core/processes/sidecarPidFiles.ts';
import { reapStaleSidecars } from '../core/processes/sidecarReaper.ts';
import { SidecarRegistry } from '../core/processes/sidecarRegistry.ts';
import { bundledFFmpegCandidates, getFFmpegPath } from '../speech/audio/ffmpegUtils.ts';
import { clearFreePages } from '../storage/clearFreePages.ts';
import { DatabaseManager } from '../storage/databaseManager.ts';
import { removeRetiredFiles } from './retiredFiles.ts';

interface BackgroundNeeds {
  userData: string;
  environment: EnvironmentManager;
  scope: Scope;
}

export type Background = ReturnType<typeof prepareBackground>;

/** Builds every part that needs no window, each once, from the settings file up to the speech engines. */
export function prepareBackground({ userData, environment, scope }: BackgroundNeeds) {
  scope.onStop(() => logger.flush());
  scope.onStop(() => clearFreePages({ userData, logger }));
  trustSystemAuthorities();
  void followSystemProxy(logger);
  scope.onStop(() => environment.idle());
  changeLanguage(environment.getUiLanguage(systemLocale()));
  logger.refreshLogLevel();
  const folders = applicationFolders();
  logger.writeBelow({
    userData,
    system: {
      appVersion: version,
      platform: process.platform,
      node: process.version,
      appPath: folders.source,
      userDataPath: userData,
      resourcesPath: folders.resources,
      environment: process.env.NODE_ENV,
    },
    bundledFFmpeg: bundledFFmpegCandidates,
  });
  if (logger.isEnabled()) logger.logFFmpegDebug('startup', getFFmpegPath() ?? undefined);

  void removeRetiredFiles(userData);

  const pidFiles = new SidecarPidFiles(userData);
  const sidecars = new SidecarRegistry({ logger });
  scope.onStop(() => sidecars.shutdownAll());
  /** A server left by a crash still holds its port, so no new one starts before this. */
  const leftoversGone = reapStaleSidecars({ logger, pidFiles });

  const onnx = new OnnxWorkerClient({ logger, userData });
  sidecars.register('onnx', () => onnx.stop());

  const database = new DatabaseManager({ userData, logger });
  // Else the latest work stays in a file beside it, which would spoil a backup that is put in its place
  scope.onStop(() => database.close());
  // A failure ends the start once the pill stands.
  environment.init().catch(() => undefined);
  return { pidFiles, sidecars, leftoversGone, onnx, database };
}

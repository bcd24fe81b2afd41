import { tmpdir } from 'node:os';
import { version } from '../../../package.json';
import type { Scope } from '../../shared/async/scope.ts';
import { getLinuxSessionInfo } from '../../shared/linuxSession.ts';
import type { Platform } from '../../shared/platform.ts';
import { storageTroubleOf } from '../../shared/storage/storageTrouble.ts';
import type { Shell } from '../../shell/index.ts';
import type { EnvironmentManager } from '../core/environment/environmentManager.ts';
import { AudioPaths } from '../core/hub/audioPaths.ts';
import { IPCHandlers } from '../core/hub/ipcHandlers.ts';
import { createUploadCancelRegistry } from '../core/hub/uploadCancelRegistry.ts';
import { i18nMain, translate } from '../core/i18nMain.ts';
import { debugLogger as logger } from '../core/log/debugLogger.ts';
import { getSafeTempDir } from '../core/processes/safeTempDir.ts';
import { createTelemetry } from '../core/telemetry/createTelemetry.ts';
import { databasePath as pathOf } from '../storage/openDatabase.ts';
import type { Background } from './background.ts';
import type { PageRoutes } from './pageRoutes.ts';

export interface GroundNeeds {
  userData: string;
  environment: EnvironmentManager;
  background: Background;
  shell: Shell;
  routes: PageRoutes;
  scope: Scope;
  quit(): void;
  isEnding(): boolean;
}

export type Ground = ReturnType<typeof layGround>;

/** What is the same for every area. Each door names the few members of it that it needs. */
export function layGround({ background, scope: _scope, ...given }: GroundNeeds) {
  const { userData, shell, environment } = given;
  const platform = process.platform as Platform;
  const audioPaths = new AudioPaths([tmpdir(), getSafeTempDir(), userData]);
  const databasePath = pathOf(userData);
  const hub = new IPCHandlers({ logger, shell, audioPaths, databasePath });
  environment.onUnwritten = (failure) => {
    const trouble = storageTroubleOf(failure);
    if (trouble) hub.push.broadcastToWindows('onStorageTrouble', { trouble, databasePath });
  };
  environment.onKeysOpened = () => hub.push.broadcastToWindows('onSecretKeysOpened');
  const telemetry = createTelemetry({ userData, version, hub, shell, sidecars: background.sidecars, logger });
  return {
    ...given,
    ...background,
    ...shell.system,
    version,
    platform,
    desktop: { platform, session: getLinuxSessionInfo(process.env) },
    hub,
    push: hub.push,
    audioPaths,
    uploadCancels: createUploadCancelRegistry(),
    secrets: environment.crypto,
    telemetry,
    watchHelperProcess: telemetry.watchHelperProcess,
    trackTelemetry: telemetry.track.bind(telemetry),
    openPath: (path: string) => shell.openPath(path),
    openExternal: (url: string) => shell.openExternal(url),
    graphics: () => shell.graphics(),
    uiLanguage: () => i18nMain.language,
    translate,
    logger,
  };
}

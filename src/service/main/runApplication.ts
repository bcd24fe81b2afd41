import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Scope } from '../../shared/async/scope.ts';
import { codedError } from '../../shared/codedError.ts';
import { createShell } from '../../shell/chromium/createShell.ts';
import type { Shell } from '../../shell/index.ts';
import { bundledEnvPaths } from '../core/environment/bundledEnv.ts';
import { fillEnvironment } from '../core/environment/environmentFile.ts';
import { EnvironmentManager } from '../core/environment/environmentManager.ts';
import { makePrivateFolder } from '../core/files/privateFolder.ts';
import { debugLogger } from '../core/log/debugLogger.ts';
import { applicationFolders } from '../core/processes/applicationFolders.ts';
import { setupProductionPath } from '../core/processes/setupProductionPath.ts';
import { readHandedKeys } from '../core/secrets/handedKeys.ts';
import { keychainItem } from '../core/secrets/keychain.ts';
import { SecretCrypto } from '../core/secrets/secretCrypto.ts';
import { findApplicationIcon } from '../windows/applicationIcon.ts';
import { devServerPages, REACH_THE_DEV_SERVER } from '../windows/devServer.ts';
import { outliveBrowser } from './browserGone.ts';
import { pageFiles } from './pageFiles.ts';
import { PageRoutes } from './pageRoutes.ts';
import { surviveStrayErrors } from './processErrors.ts';
import { applicationIdOf, resolveAppChannel, userDataFolder } from './releaseChannel.ts';
import { Shutdown } from './shutdown.ts';

/** No server stands behind it: the shell hands each request of a page to `pageFiles`. */
const ORIGIN = 'https://app.orvane.localhost';
const BUILT_PAGES = join(applicationFolders().source, 'dist', 'window');

const icon = findApplicationIcon();

const argv = process.argv.slice(2);
const isDevelopment = process.env.NODE_ENV === 'development';
surviveStrayErrors();
setupProductionPath();

fillEnvironment(bundledEnvPaths());
const channel = resolveAppChannel(process.env, import.meta.filename.endsWith('.ts'));
const userData = userDataFolder(channel);

const scope = new Scope();
const shutdown = new Shutdown({ scope, logger: debugLogger });

// Before any child starts: this takes the provider keys out of what children inherit.
const crypto = new SecretCrypto({
  userData,
  logger: debugLogger,
  keychain: keychainItem(shutdown.impatience),
});
const environment = new EnvironmentManager({
  userData,
  logger: debugLogger,
  crypto,
  handedKeys: readHandedKeys(argv),
});
process.env.ORVANE_CHANNEL = channel;

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void shutdown.quit());

const routes = new PageRoutes(isDevelopment ? devServerPages() : pageFiles(BUILT_PAGES));

/** Whatever needs no window is loaded and made while the browser starts. */
async function prepareApp() {
  const [{ prepareBackground }, { startApp }] = await Promise.all([
    import('./background.ts'),
    import('./startApp.ts'),
  ]);
  const background = prepareBackground({ userData, environment, scope });
  return (shell: Shell) =>
    startApp({
      userData,
      environment,
      background,
      shell,
      routes,
      scope,
      quit: shutdown.quitOnce,
      isEnding: () => shutdown.isShuttingDown,
    });
}

let preparing: ReturnType<typeof prepareApp> | undefined;
try {
  if (process.platform === 'linux' && !process.env.DISPLAY) {
    throw codedError('DISPLAY is not set', { code: 'NO_DESKTOP' });
  }
  await makePrivateFolder(userData);
  const shell = await createShell(
    {
      userData,
      applicationId: applicationIdOf(channel),
      ...(icon && { icon: readFileSync(icon) }),
      origin: ORIGIN,
      serve: routes.serve,
      browserArguments: [
        // For tests and developers: whoever finds this port can do all that a window can.
        ...(argv.includes('--inspect-windows') ? ['--remote-debugging-port=0'] : []),
        ...(isDevelopment ? REACH_THE_DEV_SERVER : []),
      ],
      log: (message, details) => debugLogger.debug(message, details, 'shell'),
      onBrowserStarting: () => {
        preparing = prepareApp();
        // A failure shows below, where the outcome is awaited.
        preparing.catch(() => undefined);
      },
    },
    argv,
  );
  if (!shell) {
    console.log('Orvane is running already; its window is on the screen.');
    process.exit(0);
  }
  const { quit } = shell;
  scope.onStop(quit.bind(shell));
  shell.on('gone', () => {
    if (!shutdown.isShuttingDown)
      outliveBrowser({ environment, shell, quit: () => void shutdown.quit(1) }, scope);
  });
  const start = await (preparing ?? prepareApp());
  await start(shell);
} catch (error) {
  // A quit in mid-start takes the ground from under it; that is no failure.
  if (!shutdown.isShuttingDown) {
    const { reportFailedStart } = await import('./failedStart.ts');
    await reportFailedStart(error).catch(() => undefined);
    await shutdown.quit(1);
  }
}

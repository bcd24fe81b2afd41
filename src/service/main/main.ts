import { join } from 'node:path';
import { Scope } from '../../shared/async/scope.ts';
import { createShell } from '../../shell/chromium/createShell.ts';
import type { Shell } from '../../shell/index.ts';
import { applicationFolders } from '../speech/processes/applicationFolders.ts';
import type { Background } from './background.ts';
import { readEnvironmentSync } from './environment/environmentFile.ts';
import { debugLogger } from './log/debugLogger.ts';
import { pageFiles } from './pageFiles.ts';
import { surviveStrayErrors } from './processErrors.ts';
import { resolveAppChannel, userDataFolder } from './releaseChannel.ts';
import { Shutdown } from './shutdown.ts';
import { relaunchUnderXWayland, shouldForceXWayland } from './xwayland.ts';

/** No server stands behind it: the shell hands each request of a page to `pageFiles`. */
const ORIGIN = 'https://app.orvane.localhost';

const argv = process.argv.slice(2);
surviveStrayErrors();
if (shouldForceXWayland(argv)) {
  relaunchUnderXWayland();
  process.exit(0);
}

const { source, resources } = applicationFolders();
const packagedSettings = [source, ...(resources ? [resources] : [])].map((folder) => join(folder, '.env'));
for (const [key, value] of packagedSettings.flatMap((path) => [...readEnvironmentSync(path)])) {
  process.env[key] ??= value;
}
const channel = resolveAppChannel(process.env, import.meta.filename.endsWith('.ts'));
process.env.ORVANE_CHANNEL = channel;
const userData = userDataFolder(channel);

const scope = new Scope();
const shutdown = new Shutdown({ scope, logger: debugLogger });
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void shutdown.quit());

let background: Promise<Background> | undefined;
/** Whatever needs no window is made while the browser starts. */
function prepare(): Promise<Background> {
  background ??= import('./background.ts').then(({ prepareBackground }) =>
    prepareBackground({ userData, packagedSettings, scope }),
  );
  return background;
}

let shell: Shell | null = null;
try {
  shell = await createShell(
    {
      userData,
      origin: ORIGIN,
      serve: pageFiles(join(source, 'dist', 'window')),
      log: (message, details) => debugLogger.debug(message, details, 'shell'),
      // A failure shows where the outcome is awaited.
      onLocked: () => void prepare().catch(() => undefined),
    },
    argv,
  );
  if (!shell) process.exit(0);
  const { quit } = shell;
  scope.onStop(quit.bind(shell));
  shell.on('gone', () => void shutdown.quit(1));
  const { startApp } = await import('./startApp.ts');
  await startApp({ userData, shell, background: await prepare(), scope });
} catch (error) {
  // A quit in mid-start takes the ground from under it; that is no failure.
  if (!shutdown.begun) {
    const { reportFailedStart } = await import('./failedStart.ts');
    await reportFailedStart(error, shell).catch(() => undefined);
  }
  await shutdown.quit(1);
}

import { join } from 'node:path';
import { ENV_PREFIX, PRODUCT_NAME } from '../../../../shared/brand.ts';
import type { McpConfig } from '../../../../shared/bridge/applicationRecords.ts';
import { CLI_SCRIPT_NAME } from '../../../../shared/cli/cliProtocol.ts';
import { shellQuoted } from '../../../../shared/shellQuoted.ts';
import type { Account } from './searchPath.ts';

/** Tells a file of ours from another program's. */
export const SHIM_MARKER = 'Orvane command-line tool';

/** With it an AppImage starts the Node inside it, and hands it the arguments. */
export const SCRIPT_MODE = `${ENV_PREFIX}SCRIPT_MODE`;
const APPIMAGE_ENTRY = `require(process.env.APPDIR + '/resources/cli/${CLI_SCRIPT_NAME}').main(process.argv.slice(1)).then((code) => { process.exitCode = code; })`;

/** Where this build lies. */
export interface Build extends Account {
  cliDir: string;
  /** The Node that runs the application. */
  execPath: string;
  appImage: string | null;
}

export interface InstallPlan {
  script: string;
  launcher: string;
  dir: string;
  file: string;
  /** Null where the command is a link to the launcher. */
  shim: string | null;
}

const windowsShim = (launcher: string): string =>
  [
    '@echo off',
    `rem ${SHIM_MARKER}, installed by Orvane. Runs the launcher inside the app.`,
    `call "${launcher}" %*`,
    'exit /b %ERRORLEVEL%',
    '',
  ].join('\r\n');

const appImageShim = (appImage: string): string => `#!/bin/sh
# ${SHIM_MARKER}, installed by Orvane. The AppImage mounts somewhere new on every run,
# so this runs the AppImage itself in script mode.
export ${SCRIPT_MODE}=1
exec ${shellQuoted(appImage)} -e ${shellQuoted(APPIMAGE_ENTRY)} -- "$@"
`;

export function installPlan({ platform, homedir, env, cliDir, appImage }: Build): InstallPlan {
  const isWindows = platform === 'win32';
  const name = isWindows ? 'orvane.cmd' : 'orvane';
  const dir = isWindows
    ? join(env.LOCALAPPDATA || join(homedir, 'AppData', 'Local'), PRODUCT_NAME, 'bin')
    : join(homedir, '.local', 'bin');
  const launcher = join(cliDir, name);
  const shim = isWindows ? windowsShim(launcher) : appImage && appImageShim(appImage);
  return { script: join(cliDir, CLI_SCRIPT_NAME), launcher, dir, file: join(dir, name), shim };
}

/** Assistant applications start a server without a shell, and Windows runs no `.cmd` file that way. */
export function buildMcpConfig(build: Build, isInstalled: boolean): McpConfig {
  const { script, launcher, file } = installPlan(build);
  const serving = (orvane: McpConfig['mcpServers']['orvane']) => ({ mcpServers: { orvane } });
  if (build.platform === 'win32') return serving({ command: build.execPath, args: [script, 'mcp'] });
  if (!build.appImage) return serving({ command: launcher, args: ['mcp'] });
  if (isInstalled) return serving({ command: file, args: ['mcp'] });
  return serving({
    command: build.appImage,
    args: ['-e', APPIMAGE_ENTRY, '--', 'mcp'],
    env: { [SCRIPT_MODE]: '1' },
  });
}

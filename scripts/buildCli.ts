// Bundles the command-line tool into `<resources>/cli`, beside its launchers.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'rolldown';
import { CLI_SCRIPT_NAME } from '../src/shared/cli/cliProtocol.ts';
import { nodeLauncher } from './package/nodeLauncher.ts';

/** It is started through a link, and its script lies beside the real file. */
const LAUNCHER = nodeLauncher(CLI_SCRIPT_NAME, '$(readlink -f -- "$0")');

const WINDOWS_LAUNCHER = ['@echo off', `node "%~dp0${CLI_SCRIPT_NAME}" %*`, 'exit /b %ERRORLEVEL%', ''].join(
  '\r\n',
);

/** CommonJS starts sooner than a module, and the MCP server is a piece that no other command loads. */
export async function buildCli(resources: string): Promise<void> {
  const dir = join(resources, 'cli');
  await build({
    input: join(import.meta.dirname, '../src/cli/main.ts'),
    platform: 'node',
    logLevel: 'warn',
    output: {
      dir,
      format: 'cjs',
      entryFileNames: CLI_SCRIPT_NAME,
      chunkFileNames: '[name].cjs',
      cleanDir: true,
    },
  });
  writeFileSync(join(dir, 'orvane'), LAUNCHER, { mode: 0o755 });
  writeFileSync(join(dir, 'orvane.cmd'), WINDOWS_LAUNCHER);
}

if (import.meta.filename === process.argv[1]) await buildCli('resources');

import { win32 } from 'node:path';
import type { Environment } from '../../../../shared/brand.ts';
import { codedError } from '../../../../shared/codedError.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { runProgram } from '../../../core/processes/runProgram.ts';

const TIMEOUT_MS = 20_000;
const PATH_KINDS = ['ExpandString', 'String'] as const;

/** The value in the registry, with the names of variables left as they are. */
interface UserPathValue {
  kind: (typeof PATH_KINDS)[number];
  value: string;
}

export interface UserPath {
  /** Null only when there is no such value: a bad read must never pass for an empty path, which would then be written. */
  read(): Promise<UserPathValue | null>;
  write(path: UserPathValue): Promise<void>;
}

/** Base64 keeps folders with any letters whole, whatever code page the console has. */
const READ_SCRIPT = `$ErrorActionPreference = 'Stop'
$key = [Microsoft.Win32.Registry]::CurrentUser.OpenSubKey('Environment')
if ($null -eq $key -or $key.GetValueNames() -notcontains 'Path') { 'ABSENT'; exit }
$value = [string]$key.GetValue('Path', '', [Microsoft.Win32.RegistryValueOptions]::DoNotExpandEnvironmentNames)
'OK ' + $key.GetValueKind('Path') + ' ' + [Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($value))`;

/** Clearing a variable that does not exist has the system tell new terminals of the change. */
const WRITE_SCRIPT = `$ErrorActionPreference = 'Stop'
$value = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String([string]$env:ORVANE_PATH_VALUE))
$key = [Microsoft.Win32.Registry]::CurrentUser.CreateSubKey('Environment')
$key.SetValue('Path', $value, [Microsoft.Win32.RegistryValueKind]$env:ORVANE_PATH_KIND)
$key.Close()
[Environment]::SetEnvironmentVariable('ORVANE_PATH_BROADCAST', $null, 'User')
'OK'`;

function parseUserPathOutput(output: string): UserPathValue | null {
  if (output === 'ABSENT') return null;
  const [, written, base64 = ''] = /^OK (\w+)(?: ([A-Za-z\d+/=]+))?$/.exec(output) ?? [];
  const kind = PATH_KINDS.find((known) => known === written);
  if (!kind) throw new Error(written ? `unexpected value kind ${written}` : 'unexpected output');
  return { kind, value: Buffer.from(base64, 'base64').toString() };
}

export function windowsUserPath(env: Environment, run = runProgram): UserPath {
  const root = env.SystemRoot || env.SYSTEMROOT || env.windir;
  const program = root
    ? win32.join(root, 'System32/WindowsPowerShell/v1.0/powershell.exe')
    : 'powershell.exe';

  async function powershell(script: string, variables: NodeJS.ProcessEnv = {}): Promise<string> {
    const args = [
      '-NoProfile',
      '-NonInteractive',
      '-EncodedCommand',
      Buffer.from(script, 'utf16le').toString('base64'),
    ];
    const { ended, code, stdout, stderr, error } = await run(program, args, {
      timeoutMs: TIMEOUT_MS,
      env: variables,
    });
    if (ended === 'timeout') throw new Error('it timed out');
    if (code !== 0)
      throw new Error((stderr.trim() || error?.message)?.split('\n')[0]?.trim() || 'PowerShell failed');
    return stdout.trim();
  }

  return {
    async read() {
      try {
        return parseUserPathOutput(await powershell(READ_SCRIPT));
      } catch (failure) {
        const message = `Orvane couldn't read your user Path (${messageOf(failure)}). Nothing was changed.`;
        throw codedError(message, { code: 'path_unreadable' });
      }
    },
    async write({ kind, value }) {
      try {
        const variables = {
          ORVANE_PATH_VALUE: Buffer.from(value).toString('base64'),
          ORVANE_PATH_KIND: kind,
        };
        if ((await powershell(WRITE_SCRIPT, variables)) !== 'OK') throw new Error('unexpected output');
      } catch (failure) {
        throw codedError(`Orvane couldn't update your user Path (${messageOf(failure)}).`, {
          code: 'path_write_failed',
        });
      }
    },
  };
}

import { win32 } from 'node:path';
import type { Environment } from '../../shared/brand.ts';
import type { LoginItems } from '../index.ts';
import type { SystemTools } from './systemTools.ts';

interface Entry {
  applicationId: string;
  tools: SystemTools;
  env: Environment;
}

const CURRENT_VERSION = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion';
const RUN = `${CURRENT_VERSION}\\Run`;
/** The user's switch in the system's list of startup applications. An odd first byte means off. */
const APPROVED = `${CURRENT_VERSION}\\Explorer\\StartupApproved\\Run`;

/** A value in the user's registry. */
export function windowsLoginItems(
  { applicationId, tools, env }: Entry,
  command: readonly string[],
): LoginItems {
  // The whole path: a bare name would be looked up in the working directory first
  const program = win32.join(env.SystemRoot || 'C:\\Windows', 'System32', 'reg.exe');
  const registry = (action: string, key: string, ...rest: string[]) =>
    tools.ask(program, [action, key, '/v', applicationId, ...rest]);
  const storedIn = (key: string) => / REG_\w+ +(.*)$/m.exec(registry('query', key) ?? '')?.[1] ?? '';
  const lineOf = (args: readonly string[]) => [...command.map((part) => `"${part}"`), ...args].join(' ');
  return {
    read(args) {
      const line = storedIn(RUN);
      const isSwitchedOff = Number.parseInt(storedIn(APPROVED).slice(0, 2), 16) % 2 === 1;
      return { registered: line === lineOf(args), willLaunch: line.startsWith(lineOf([])) && !isSwitchedOff };
    },
    write(enabled, args) {
      registry('delete', APPROVED, '/f');
      if (enabled) registry('add', RUN, '/t', 'REG_SZ', '/d', lineOf(args), '/f');
      else registry('delete', RUN, '/f');
      if (enabled !== (storedIn(RUN) !== ''))
        throw new Error('Windows did not change what it starts at login');
    },
  };
}

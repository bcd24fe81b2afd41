import { dirname } from 'node:path';
import { PAGES } from '../../../shared/windows/windowRole.ts';
import type { Shell } from '../../../shell/index.ts';
import { bundledEnvPaths, readBundledEnv } from '../../core/environment/bundledEnv.ts';
import type { EnvironmentManager } from '../../core/environment/environmentManager.ts';
import { applicationFolders } from '../../core/processes/applicationFolders.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { HANDED_KEYS_FLAG, type HandedKeys } from '../../core/secrets/handedKeys.ts';
import {
  HIDDEN_LAUNCH_FLAG,
  LAUNCH_FLAGS,
  REOPEN_LAUNCH_FLAG,
  UNFOCUSED_LAUNCH_FLAG,
} from './autoStartPolicy.ts';
import { packagedStarter } from './launchCommand.ts';

/** Lets the old process end first: it holds the lock of the single instance, and perhaps the folder of the program. */
const START_ONCE_GONE = 'while kill -0 "$0"; do sleep 0.2; done; exec "$@"';
/** The same for Windows, which has no such shell. */
const START_ONCE_GONE_IN_NODE = `
  const [pid, program, ...args] = process.argv.slice(1);
  const poll = setInterval(() => {
    try {
      process.kill(Number(pid), 0);
    } catch {
      clearInterval(poll);
      require('node:child_process').spawn(program, args, { detached: true, stdio: ['inherit', 'ignore', 'ignore'] }).unref();
    }
  }, 200);`;

/** The process that is to come back. */
interface EndingProcess {
  pid: number;
  execPath: string;
  execArgv: readonly string[];
  /** From the script on. */
  argv: readonly string[];
  /** What a packaged program was started from. */
  starter?: string | null;
  /** How its window comes back where nobody has asked for that. */
  flag?: (typeof LAUNCH_FLAGS)[number] | undefined;
  /** What would be lost with it. */
  unsealedKeys?: HandedKeys;
}

/** A user who restarts the application wants to see it, also when the login has started it hidden. */
export function getRelaunchCommand(ending: EndingProcess): string[] {
  const { execPath, execArgv, argv, starter, flag, unsealedKeys = {} } = ending;
  const [script = '', ...args] = argv;
  const ownFlags: readonly string[] = [...LAUNCH_FLAGS, HANDED_KEYS_FLAG];
  const wanted = args.filter((argument) => !ownFlags.includes(argument));
  if (flag) wanted.push(flag);
  if (Object.keys(unsealedKeys).length > 0) wanted.push(HANDED_KEYS_FLAG);
  return starter ? [starter, ...wanted] : [execPath, ...execArgv, script, ...wanted];
}

/** An outside process that waits for the end of another one and then starts the command. */
function getRelaunchWaiter(command: readonly string[], processId: number, platform: string) {
  const args = [String(processId), ...command];
  return platform === 'win32'
    ? { file: process.execPath, args: ['-e', START_ONCE_GONE_IN_NODE, ...args] }
    : { file: '/bin/sh', args: ['-c', START_ONCE_GONE, ...args] };
}

/** The build's own settings go: it may be another build that starts. */
function withoutBundledSettings(): NodeJS.ProcessEnv {
  const bundled = Object.entries(readBundledEnv(bundledEnvPaths()));
  const taken = bundled.filter(([name, value]) => process.env[name] === value);
  return Object.fromEntries(taken.map(([name]) => [name, undefined]));
}

/** Starts the program again as soon as the process has ended. */
export function relaunchOnceGone(ending: EndingProcess, platform: string = process.platform): void {
  const command = getRelaunchCommand(ending);
  const { file, args } = getRelaunchWaiter(command, ending.pid, platform);
  // The working folder of an AppImage disappears with it
  const cwd = dirname(command[0] ?? '');
  const waiter = launchChild(file, args, {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    cwd,
    env: withoutBundledSettings(),
  });
  waiter.stdin?.end(JSON.stringify(ending.unsealedKeys ?? {}));
  waiter.unref();
}

interface EndingApplication {
  environment: Pick<EnvironmentManager, 'unsealedKeys'>;
  quit(): void;
}

/** In development the page server ends with this process, so a new one would have nothing to show. */
export function relaunch({ environment, quit }: EndingApplication, flag?: EndingProcess['flag']): void {
  const { pid, execPath, execArgv, argv, env } = process;
  if (env.NODE_ENV !== 'development') {
    relaunchOnceGone({
      pid,
      execPath,
      execArgv,
      argv: argv.slice(1),
      starter: packagedStarter({ env, execPath, ...applicationFolders() }),
      flag,
      unsealedKeys: environment.unsealedKeys,
    });
  }
  quit();
}

/** Brings back the window that is on the screen, and takes the keyboard from no other program: nobody asks for this restart. */
export function relaunchAsItStands(ending: EndingApplication & { shell: Pick<Shell, 'windows'> }): void {
  const panel = ending.shell.windows.find(({ url }) => url.endsWith(PAGES['control-panel']));
  const isOnScreen = panel?.visible && !panel.minimized;
  const openFlag = panel?.focused ? REOPEN_LAUNCH_FLAG : UNFOCUSED_LAUNCH_FLAG;
  relaunch(ending, isOnScreen ? openFlag : HIDDEN_LAUNCH_FLAG);
}

import { accessSync, constants } from 'node:fs';
import { attempt } from '../../../shared/attempt.ts';
import type { OutsidePrograms } from '../outsidePrograms.ts';

/**
 * Shift+Insert, which lies on the same keys in every layout, by the kernel's codes, each pressed (1) and released (0). The
 * first series of `ydotool` takes names instead.
 */
const KEYS = { codes: ['42:1', '110:1', '110:0', '42:0'], names: ['shift+Insert'] };

const mayWrite = (path: string): boolean =>
  attempt(() => {
    accessSync(path, constants.W_OK);
    return true;
  }, false);

/** The kernel's way to make a keyboard. */
export const canAccessUinput = (): boolean => mayWrite('/dev/uinput');

/** A program that types through a daemon, which keeps a virtual keyboard of its own. */
export class Ydotool {
  readonly #programs: OutsidePrograms;
  readonly #environment: NodeJS.ProcessEnv;
  #takesNames: Promise<boolean> | null = null;

  constructor(programs: OutsidePrograms, environment: NodeJS.ProcessEnv = process.env) {
    this.#programs = programs;
    this.#environment = environment;
  }

  get installed(): boolean {
    return this.#programs.commandExists('ydotool');
  }

  async isYdotoolUsable(): Promise<boolean> {
    return this.installed && (await this.isYdotoolDaemonRunning());
  }

  /** Remembers its socket in the environment, where every `ydotool` looks for it. */
  async isYdotoolDaemonRunning(): Promise<boolean> {
    const user = process.getuid?.();
    const socket = [
      this.#environment.YDOTOOL_SOCKET,
      user === undefined ? undefined : `/run/user/${user}/.ydotool_socket`,
      '/tmp/.ydotool_socket',
    ].find((path) => path && mayWrite(path));
    if (socket) {
      this.#environment.YDOTOOL_SOCKET = socket;
      return true;
    }
    return (await this.#programs.run('pidof', ['ydotoold'], { timeoutMs: 1000 })).code === 0;
  }

  async pasteArguments(): Promise<string[]> {
    this.#takesNames ??= this.#isYdotoolLegacy();
    return ['key', ...((await this.#takesNames) ? KEYS.names : KEYS.codes)];
  }

  /** Only its later series knows this subcommand. */
  async #isYdotoolLegacy(): Promise<boolean> {
    const { error, stdout, stderr } = await this.#programs.run('ydotool', ['help'], { timeoutMs: 2000 });
    return !error && !`${stdout}${stderr}`.includes('bakers');
  }
}

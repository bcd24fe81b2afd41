import { writeFileSync } from 'node:fs';
import { expect } from 'vitest';
import { createTextInsertion, type TextInsertion } from '../../src/service/text/createTextInsertion.ts';
import { getLinuxSessionInfo } from '../../src/shared/linuxSession.ts';
import { silentLogger } from '../../src/shared/logger.ts';
import { X11Clipboard } from '../../src/shell/x11/clipboard.ts';
import { XServer } from '../../src/shell/x11/server.ts';
import { startVirtualDesktop, type VirtualDesktop } from './virtualDesktop.ts';

const helperPath = (name: string) => new URL(`../../resources/bin/${name}`, import.meta.url).pathname;
export const HELPER = helperPath('linux-fast-paste');
export const KEY_LISTENER = helperPath('linux-key-listener');
export const TEXT_MONITOR = helperPath('linux-text-monitor');
export const LENT_KEYBOARD = helperPath('linux-lent-keyboard');

/** A terminal loses what is typed before it shows what its program writes. This names its icon. */
const TELL_THAT_IT_RUNS = String.raw`sh -c 'printf "\033]1;runs\007"; exec "$@"' sh `;

/** Everything that brings text into other programs, and a desktop with such programs. */
export interface TextDesktop {
  readonly desktop: VirtualDesktop;
  readonly text: TextInsertion;
  /** What it has said of its work. */
  readonly log: readonly string[];
  /** The clipboard of another program, in which the user copies. */
  readonly user: X11Clipboard;
  /** Starts a program that writes what it is given to a file, and waits until it has the focus. */
  open(windowClass: string, command: string, file: string): Promise<void>;
  windowInFront(): Promise<string>;
  press(...keys: string[]): Promise<void>;
  /** Ends our own connection to the display alone, as the end of the service does. */
  disconnect(): void;
  stop(): Promise<void>;
}

export async function startTextDesktop(): Promise<TextDesktop> {
  const desktop = await startVirtualDesktop({ compositor: false });
  desktop.enter();
  const [ours, theirs] = [await XServer.connect(), await XServer.connect()];
  const log: string[] = [];
  const text = createTextInsertion({
    platform: 'linux',
    isAccessibilityTrusted: () => true,
    isScreenLocked: () => false,
    isHotkeyHeld: () => false,
    ownWindows: () => [],
    session: () => getLinuxSessionInfo({}),
    shell: { clipboard: new X11Clipboard(ours) },
    logger: { ...silentLogger, debug: (line) => void log.push(String(line)) },
  });
  const windowInFront = () => desktop.run(HELPER, ['--active-window']).catch(() => '');
  return {
    desktop,
    text,
    log,
    user: new X11Clipboard(theirs),
    windowInFront,
    async open(windowClass, command, file) {
      writeFileSync(file, '');
      const before = await windowInFront();
      const telling = command.replace(/(?<=xterm.* -e )/, TELL_THAT_IT_RUNS);
      desktop.start('env', ['LANG=C.UTF-8', 'sh', '-c', `exec ${telling}`, 'sh', file]);
      // The one before it, of the same class, may still be closing
      const next = async () => (await windowInFront()).replace(before, '');
      await expect.poll(next).toContain(`CLASS ${windowClass}`);
      const [, window = '', pid] = /WINDOW (\d+)\n.*\nPID (\d+)/.exec(await windowInFront()) ?? [];
      if (telling !== command) {
        const iconName = () => desktop.run('xprop', ['-id', window, 'WM_ICON_NAME']);
        return expect.poll(iconName).toContain('"runs"');
      }
      // A moment later it shows its text field to other programs
      const shown = () => desktop.run(HELPER, ['--atspi-target']).catch(() => '');
      await expect.poll(shown).toBe(`TARGET ATSPI ${pid}\n`);
    },
    async press(...keys) {
      for (const key of keys) await desktop.key(key);
    },
    disconnect: () => ours.stop(),
    async stop() {
      theirs.stop();
      await desktop.stop();
    },
  };
}

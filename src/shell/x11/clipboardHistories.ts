import { readFile } from 'node:fs/promises';
import type { XServer } from './server.ts';

/**
 * Programs that write down all that is copied, and know no mark for what is secret or only passes through. By the names
 * of their processes, which the kernel cuts off after 15 letters.
 */
const HISTORIES =
  /^(xfce4-clipman|panel-\d+-clipm|qlipper|parcellite|clipit|diodon|copyq|gpaste-daemon|greenclip)/;

export const isClipboardHistory = async (server: XServer, window: number): Promise<boolean> =>
  HISTORIES.test(await processNameOf(await server.processOf(window)));

/** Empty for one that has gone, or runs on another machine. */
export const processNameOf = async (process: number | undefined): Promise<string> =>
  (await readFile(`/proc/${process}/comm`, 'utf8').catch(() => '')).trim();

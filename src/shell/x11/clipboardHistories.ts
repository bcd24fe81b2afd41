import { readFile } from 'node:fs/promises';
import type { XServer } from './server.ts';

/**
 * Programs that write down all that is copied, and know no mark for what is secret or only passes through. By the names
 * of their processes, which the kernel cuts off after 15 letters.
 */
const HISTORIES =
  /^(xfce4-clipman|panel-\d+-clipm|qlipper|parcellite|clipit|diodon|copyq|gpaste-daemon|greenclip)/;

export const isClipboardHistory = async (server: XServer, window: number): Promise<boolean> =>
  HISTORIES.test(await processNameOf(server, window));

/** Empty for a process that has gone, or runs on another machine. */
export async function processNameOf(server: XServer, window: number): Promise<string> {
  const pid = await server.processOf(window).catch(() => undefined);
  return pid === undefined ? '' : (await readFile(`/proc/${pid}/comm`, 'utf8').catch(() => '')).trim();
}

import { readFile } from 'node:fs/promises';
import type { XServer } from './server.ts';

/**
 * Programs that write down all that is copied, and know no mark for what is secret or only passes through. By the names
 * of their processes, which the kernel cuts off after 15 letters.
 */
const HISTORIES =
  /^(xfce4-clipman|panel-\d+-clipm|qlipper|parcellite|clipit|diodon|copyq|gpaste-daemon|greenclip)/;

export async function isClipboardHistory(server: XServer, window: number): Promise<boolean> {
  const pid = await server.processOf(window).catch(() => undefined);
  const name = pid === undefined ? '' : await readFile(`/proc/${pid}/comm`, 'utf8').catch(() => '');
  return HISTORIES.test(name);
}

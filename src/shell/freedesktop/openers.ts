import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { delay } from '../../shared/async/delay.ts';
import { SessionBus } from './sessionBus.ts';

/** Some openers stay until the opened program ends; one that has not failed by then has done its work. */
const OPENING_MS = 2000;

/** Opens an address or a file with the program that the user prefers for it. */
export async function openWithDesktop(target: string): Promise<void> {
  const opener = spawn('xdg-open', [target], { stdio: 'ignore', detached: true });
  opener.unref();
  const outcome = await Promise.race([once(opener, 'exit'), delay(OPENING_MS)]);
  const code = outcome?.[0] ?? 0;
  if (code !== 0) throw new Error(`Nothing could open ${target} (xdg-open ended with ${code})`);
}

/** Shows a file in the file manager, selected where the manager can; else its folder. */
export async function revealInFileManager(path: string): Promise<void> {
  const bus = await SessionBus.connect();
  const manager = 'org.freedesktop.FileManager1';
  try {
    if (!bus) throw new Error('No session bus');
    await bus.call({
      destination: manager,
      path: '/org/freedesktop/FileManager1',
      interface: manager,
      member: 'ShowItems',
      signature: 'ass',
      body: [[pathToFileURL(path).href], ''],
    });
  } catch {
    await openWithDesktop(dirname(path));
  } finally {
    bus?.stop();
  }
}

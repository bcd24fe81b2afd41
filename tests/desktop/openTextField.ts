import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { VirtualDesktop } from './virtualDesktop.ts';

/** A program with one text field, in front of all others. Answers how to close it, which tells what stands there. */
export async function openTextField(desktop: VirtualDesktop): Promise<() => Promise<string>> {
  const clipboard = () => desktop.run('xsel', ['--output', '--clipboard']);
  const copiedBefore = await clipboard();
  const file = join(desktop.home, 'field.txt');
  const program = desktop.start('sh', ['-c', 'exec zenity --entry > "$1"', 'sh', file]);
  const ended = once(program, 'exit');
  await desktop.run('xdotool', ['windowactivate', '--sync', await desktop.window('zenity')]);
  return async () => {
    // A paste gives the clipboard back only when the field has fetched its text
    await expect.poll(clipboard).toBe(copiedBefore);
    await desktop.key('Return');
    await ended;
    return readFileSync(file, 'utf8').trim();
  };
}

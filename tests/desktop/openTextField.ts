import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { VirtualDesktop } from './virtualDesktop.ts';

/** A program with one text field, in front of all others. Answers how to close it, which tells what stands there. */
export async function openTextField(desktop: VirtualDesktop): Promise<() => Promise<string>> {
  const file = join(desktop.home, 'field.txt');
  const program = desktop.start('sh', ['-c', 'exec zenity --entry > "$1"', 'sh', file]);
  const ended = once(program, 'exit');
  await desktop.run('xdotool', ['windowactivate', '--sync', await desktop.window('zenity')]);
  return async () => {
    await desktop.key('Return');
    await ended;
    return readFileSync(file, 'utf8').trim();
  };
}

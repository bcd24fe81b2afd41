import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { VirtualDesktop } from './virtualDesktop.ts';

/** Takes the place of this desktop's file dialogs, for programs that start afterwards. */
export function playFileDialog(desktop: VirtualDesktop) {
  const folder = join(desktop.home, 'dialog-bin');
  const [chosen, asked] = [join(folder, 'chosen'), join(folder, 'asked')];
  mkdirSync(folder, { recursive: true });
  const script = `#!/bin/sh\nprintf '%s\\n' "$@" > '${asked}'\n[ -s '${chosen}' ] && cat '${chosen}'\n`;
  writeFileSync(join(folder, 'zenity'), script, { mode: 0o755 });
  desktop.env.PATH = `${folder}:${desktop.env.PATH}`;
  return {
    /** What the user picks from now on; without a path they cancel. */
    choose: (...paths: string[]) => writeFileSync(chosen, paths.join('\n')),
    /** The arguments of the last dialog. */
    asked: () => readFileSync(asked, 'utf8').trim().split('\n'),
  };
}

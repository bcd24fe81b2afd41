import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { VirtualDesktop } from './virtualDesktop.ts';

/** Takes the place of the user's browser on this desktop. Answers how to wait for the next address that it is given. */
export function playBrowser(desktop: VirtualDesktop): () => Promise<string> {
  const folder = join(desktop.home, 'browser-bin');
  const opened = join(folder, 'opened');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${opened}'\n`, { mode: 0o755 });
  desktop.env.PATH = `${folder}:${desktop.env.PATH}`;
  const addresses = () => (existsSync(opened) ? readFileSync(opened, 'utf8').split('\n').slice(0, -1) : []);
  let seen = 0;
  return async () => {
    await expect.poll(() => addresses().length).toBeGreaterThan(seen);
    return addresses()[seen++] ?? '';
  };
}

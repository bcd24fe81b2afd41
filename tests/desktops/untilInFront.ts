import { vi } from 'vitest';
import type { WaylandDesktop } from './waylandSession.ts';

/** The slowest take half a minute on a busy machine with two processors. */
const PATIENCE = { timeout: 90_000 };

/** Settles when a window with these words in its title is in front. A failure names all that are shown instead. */
export async function untilInFront(desktop: WaylandDesktop, words: string): Promise<void> {
  await vi.waitFor(async () => {
    const shown = await desktop.windows();
    if (shown.some(({ title, isInFront }) => isInFront && title.includes(words))) return;
    throw new Error(`No "${words}" in front, but ${JSON.stringify(shown)}`);
  }, PATIENCE);
}

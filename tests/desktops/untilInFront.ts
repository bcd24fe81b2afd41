import { vi } from 'vitest';
import type { WaylandDesktop } from './waylandSession.ts';

/** Settles when a window with these words in its title is in front. A failure names all that are shown instead. */
export async function untilInFront(desktop: WaylandDesktop, words: string, timeout = 90_000): Promise<void> {
  const look = async () => {
    const shown = await desktop.windows();
    if (shown.some(({ title, isInFront }) => isInFront && title.includes(words))) return;
    throw new Error(`No "${words}" in front, but ${JSON.stringify(shown)}`);
  };
  await vi.waitFor(look, { timeout });
}

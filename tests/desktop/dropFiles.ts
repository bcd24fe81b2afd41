import type { Locator } from 'playwright-core';

/** Brings files over a part of a page as a file manager does, and lets go of them unless told to hold on. */
export async function dropFiles(target: Locator, files: string[], { holdOn = false } = {}): Promise<void> {
  const box = await target.boundingBox();
  if (!box) throw new Error(`${target} is not to be seen`);
  const input = await target.page().context().newCDPSession(target.page());
  const drag = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  for (const type of (['dragEnter', 'dragOver', 'drop'] as const).slice(0, holdOn ? 2 : 3)) {
    await input.send('Input.dispatchDragEvent', {
      type,
      ...drag,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  }
}

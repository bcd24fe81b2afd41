import { expect, it } from 'vitest';
import type { PasteTarget } from './pasteTarget.ts';
import { SelectionManager } from './selectionManager.ts';

const window = (id: string): PasteTarget => ({
  kind: 'win-hwnd',
  id,
  windowClass: null,
  exeName: null,
  isTerminal: false,
});

it('goes by the newest press, however late an older look ends', async () => {
  const looks: Array<(target: PasteTarget | null) => void> = [];
  const manager = new SelectionManager(() => new Promise((resolve) => looks.push(resolve)));
  const captures = [manager.captureTarget(), manager.captureTarget()];
  const asked = manager.getWinTarget();
  looks[1]?.(window('new'));
  looks[0]?.(window('old'));
  await Promise.all(captures);
  expect([await asked, await manager.getWinTarget()]).toEqual([window('new'), window('new')]);
});

it('forgets the window of an earlier dictation when a look fails', async () => {
  const answers = [Promise.resolve(window('first')), Promise.reject(new Error('no helper'))];
  const manager = new SelectionManager(() => answers.shift() as Promise<PasteTarget>);
  await manager.captureTarget();
  await manager.captureTarget();
  expect(await manager.getWinTarget()).toBeNull();
});

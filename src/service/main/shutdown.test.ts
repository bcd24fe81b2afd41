import { expect, it, vi } from 'vitest';
import { Scope } from '../../shared/async/scope.ts';
import { silentLogger } from '../../shared/logger.ts';
import { Shutdown } from './shutdown.ts';

it('stops the newest part first, and goes on after one that fails', async () => {
  const order: string[] = [];
  const logger = { ...silentLogger, error: vi.fn() };
  const scope = new Scope();
  scope.onStop(() => order.push('settings'));
  scope.onStop(() => Promise.reject(new Error('stuck')));
  scope.onStop(() => order.push('hotkeys'));
  await new Shutdown({ scope, logger, exit: (code) => order.push(`exit ${code}`) }).quit();
  expect(order).toEqual(['hotkeys', 'settings', 'exit 0']);
  expect(logger.error).toHaveBeenCalledOnce();
});

it('waits only so long for a part that hangs, and not at all when asked again', async () => {
  const exit = vi.fn();
  const scope = new Scope();
  scope.onStop(() => new Promise(() => undefined));
  const shutdown = new Shutdown({ scope, logger: silentLogger, exit, deadlineMs: 50 });
  const first = shutdown.quit();
  await shutdown.quit();
  expect(exit).toHaveBeenCalledTimes(1);
  await first;
  expect(exit).toHaveBeenCalledTimes(2);
});

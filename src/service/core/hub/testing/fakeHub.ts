/*
 * Stands in for the hub in tests. Handlers registered through `handle` gather in one record under
 * their member's name, and each push becomes a row of name and payload in `pushed`. `call` and
 * `callFrom` run a handler directly, with no bridge between.
 */
import type { MemberTable } from '../../../../shared/bridge/member.ts';
import type { ShellWindow } from '../../../../shell/index.ts';
import type { Hub, Push } from '../hub.ts';

type AnyHandler = (from: ShellWindow | null, ...values: unknown[]) => unknown;

/** Lets a test call handlers by their member's name and see what was pushed. */
export function fakeHub() {
  const handlers: Record<string, AnyHandler> = {};
  const pushed: unknown[][] = [];
  const push: Push = {
    broadcastToWindows: (name, ...payload) => void pushed.push([name, ...payload]),
    // A null window leaves no row; for a real one the row does not say which window it was.
    to: (window, name, ...payload) => void (window && pushed.push([name, ...payload])),
  };
  const hub: Hub = { push, handle: (_table: MemberTable, added) => void Object.assign(handlers, added) };
  // A name that nobody registered answers undefined instead of throwing.
  const callFrom = (window: ShellWindow | null, name: string, ...values: unknown[]) =>
    handlers[name]?.(window, ...values);
  const call = (name: string, ...values: unknown[]) => callFrom(null, name, ...values);
  return { hub, call, callFrom, pushed };
}

import type { ChildProcess } from 'node:child_process';
import { launchChild } from './launchChild.ts';

type Child = ChildProcess | null | undefined;

const GRACEFUL_STOP_TIMEOUT_MS = 5000;

const stoppedByUs = new WeakSet<ChildProcess>();

/** Tells the crash reporter that this child's end was asked for. False for one that needs no stop. */
function claimStop(child: Child): child is ChildProcess {
  if (!child || child.exitCode !== null) return false;
  stoppedByUs.add(child);
  return true;
}
export const wasStoppedDeliberately = (child: Child): boolean => !!child && stoppedByUs.has(child);

/** Signals one child. Never fails: a child that is already gone needs no signal. */
export function killProcess(
  child: Child,
  signal: NodeJS.Signals = 'SIGTERM',
  platform: NodeJS.Platform = process.platform,
): void {
  if (!claimStop(child)) return;
  try {
    if (platform !== 'win32') child.kill(signal);
    else if (signal === 'SIGKILL') killWindowsTree(child);
    else child.kill();
  } catch {}
}

/** Signals a child that leads its own process group, and everything it started. */
export function killProcessGroup(
  child: Child,
  signal: NodeJS.Signals = 'SIGTERM',
  platform: NodeJS.Platform = process.platform,
): void {
  if (!claimStop(child)) return;
  if (platform === 'win32' || !signalGroup(child, signal)) killProcess(child, signal, platform);
}

function signalGroup({ pid }: ChildProcess, signal: NodeJS.Signals): boolean {
  try {
    return pid !== undefined && process.kill(-pid, signal);
  } catch {
    return false;
  }
}

function killWindowsTree(child: ChildProcess): void {
  launchChild('taskkill', ['/pid', String(child.pid), '/f', '/t'], { stdio: 'ignore' }).on(
    'error',
    () => undefined,
  );
}

/** Answers whether the child closed before the time was up. */
export function waitForClose(child: ChildProcess, timeoutMs: number): Promise<boolean> {
  if (child.exitCode !== null || child.signalCode !== null) return Promise.resolve(true);
  return new Promise((resolve) => {
    const settle = (closed: boolean) => {
      clearTimeout(timer);
      child.off('close', onClose);
      resolve(closed);
    };
    const onClose = () => settle(true);
    const timer = setTimeout(() => settle(false), timeoutMs);
    child.once('close', onClose);
  });
}

/** Asks a child and its group to end and forces them after five seconds, without waiting any further. */
export async function gracefulStopProcess(child: Child, kill = killProcessGroup): Promise<void> {
  if (!child) return;
  kill(child, 'SIGTERM');
  if (!(await waitForClose(child, GRACEFUL_STOP_TIMEOUT_MS))) kill(child, 'SIGKILL');
}

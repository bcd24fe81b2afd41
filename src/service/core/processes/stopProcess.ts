import type { ChildProcess } from 'node:child_process';
import { launchChild } from './launchChild.ts';

const GRACEFUL_STOP_TIMEOUT_MS = 5000;

type Child = ChildProcess | null | undefined;

/** How long outside commands may take, in milliseconds. */
export const TIMEOUTS = {
  /** Installing, and unpacking a large model on a slow machine. */
  INSTALL: 300_000,
} as const;

const stoppedByUs = new WeakSet<ChildProcess>();

/** Tells the crash reporter that this child's end was asked for. */
export function markDeliberateStop(child: Child): void {
  if (child) stoppedByUs.add(child);
}
export const wasStoppedDeliberately = (child: Child): boolean => !!child && stoppedByUs.has(child);

/** Signals one child. Never fails: a child that is already gone needs no signal. */
export function killProcess(
  child: Child,
  signal: NodeJS.Signals = 'SIGTERM',
  platform: NodeJS.Platform = process.platform,
): void {
  if (!child || child.exitCode !== null) return;
  markDeliberateStop(child);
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
  if (!child || child.exitCode !== null) return;
  markDeliberateStop(child);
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
export async function gracefulStopProcess(child: Child): Promise<void> {
  if (!child) return;
  killProcessGroup(child, 'SIGTERM');
  if (!(await waitForClose(child, GRACEFUL_STOP_TIMEOUT_MS))) killProcessGroup(child, 'SIGKILL');
}

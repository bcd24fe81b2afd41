import { readFileSync } from 'node:fs';
import { delay } from '../../../shared/async/delay.ts';
import { attempt } from '../../../shared/attempt.ts';
import type { Logger } from '../../../shared/logger.ts';
import { runProgram } from './runProgram.ts';
import type { PidEntry, SidecarPidFiles } from './sidecarPidFiles.ts';

const SIGTERM_GRACE_MS = 5000;
const SIGKILL_GRACE_MS = 1000;
const EXIT_POLL_INTERVAL_MS = 200;

/** What a leftover's command line must show: its process id may belong to another program by now. */
const EXPECTED_BINARY_FRAGMENTS: Readonly<Record<string, readonly string[]>> = {
  parakeet: ['sherpa-onnx-ws-', 'sherpa-onnx-online-ws-'],
  whisper: ['whisper-server'],
  llama: ['llama-server'],
  qdrant: ['qdrant'],
  diarization: ['sherpa-onnx-diarize'],
  'reprocess-whisper': ['whisper-server'],
  'reprocess-sherpa': ['sherpa-onnx-ws-', 'sherpa-onnx-online-ws-'],
};

interface ReaperNeeds {
  logger: Logger;
  pidFiles: SidecarPidFiles;
  sigtermGraceMs?: number;
  sigkillGraceMs?: number;
}

/** Ends the helpers that an earlier run left behind. Runs before any new helper starts. Never fails. */
export async function reapStaleSidecars(needs: ReaperNeeds): Promise<void> {
  await Promise.all(needs.pidFiles.readAll().map((entry) => reap(entry, needs)));
}

async function reap(entry: PidEntry, needs: ReaperNeeds): Promise<void> {
  if (
    isProcessAlive(entry.pid) &&
    (await isExpectedProgram(entry)) &&
    !(await killStaleSidecar(entry, needs))
  )
    return;
  // The user may have started a new one meanwhile.
  needs.pidFiles.clear(entry.name, entry.pid);
}

async function isExpectedProgram({ name, pid }: PidEntry): Promise<boolean> {
  const fragments = Object.hasOwn(EXPECTED_BINARY_FRAGMENTS, name) ? EXPECTED_BINARY_FRAGMENTS[name] : [];
  if (!fragments?.length) return false;
  const command = await processCommand(pid);
  return fragments.some((fragment) => command.includes(fragment));
}

async function killStaleSidecar(
  { name, pid }: PidEntry,
  { logger, sigtermGraceMs = SIGTERM_GRACE_MS, sigkillGraceMs = SIGKILL_GRACE_MS }: ReaperNeeds,
): Promise<boolean> {
  logger.warn('Reaping stale sidecar', { name, pid });
  signalProcess(pid, 'SIGTERM');
  if (await waitForExit(pid, sigtermGraceMs)) return true;
  // A wedged vector database has been seen to ignore the gentle signal at full load.
  logger.warn('Stale sidecar ignored SIGTERM, escalating to SIGKILL', { name, pid });
  signalProcess(pid, 'SIGKILL');
  if (await waitForExit(pid, sigkillGraceMs)) return true;
  logger.error('Stale sidecar survived SIGKILL, keeping PID entry for next launch', { name, pid });
  return false;
}

/** Answers true as soon as the process is gone, false when the time passes first. */
export async function waitForExit(pid: number, timeoutMs: number): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (isProcessAlive(pid)) {
    if (performance.now() >= deadline) return false;
    await delay(Math.min(EXIT_POLL_INTERVAL_MS, deadline - performance.now()));
  }
  return true;
}

export function isProcessAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0) && !isZombie(pid);
  } catch (failure) {
    // It exists, but belongs to another user.
    return (failure as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/** In a container whose first process collects nobody, ended programs stay listed for good. */
const isZombie = (pid: number): boolean =>
  attempt(() => /^Z/.test(readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1) ?? ''), false);

function signalProcess(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {}
}

/** The command line of a process, or just its program's name on Windows. Empty when it cannot be told. */
async function processCommand(pid: number, platform = process.platform): Promise<string> {
  if (platform !== 'win32') {
    return (await runProgram('ps', ['-p', String(pid), '-o', 'command='])).stdout.trim();
  }
  const { stdout } = await runProgram('tasklist', ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH']);
  return /^"([^"]*)"/.exec(stdout)?.[1] ?? '';
}

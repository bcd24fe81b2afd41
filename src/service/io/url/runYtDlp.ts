import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { attempt } from '../../../shared/attempt.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { launchChild } from '../../core/processes/launchChild.ts';
import { gracefulStopProcess, killProcessGroup } from '../../core/processes/stopProcess.ts';
import { downloadFailed } from './downloads.ts';

export interface YtDlpRun {
  args: readonly string[];
  timeoutMs: number;
  signal: AbortSignal;
  onOutput?(piece: string): void;
}

const hasGroups = process.platform !== 'win32';

/** Its ffmpeg and its script runtime must not outlive a run that was stopped, also when yt-dlp itself has gone. */
function killTree(child: ChildProcess): void {
  const { pid } = child;
  killProcessGroup(child, 'SIGKILL');
  if (hasGroups && pid) attempt(() => process.kill(-pid, 'SIGKILL'), false);
}

/** Answers what it printed. It fails with what yt-dlp has to say, and only when it has ended. */
export async function runYtDlp(
  program: string,
  { args, timeoutMs, signal, onOutput }: YtDlpRun,
): Promise<string> {
  signal.throwIfAborted();
  // The user's own configuration may send the file elsewhere, or leave out what it has fetched before
  const child = launchChild(program, ['--ignore-config', ...args], {
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: hasGroups,
    endsWithService: true,
  });
  let [output, errors, timedOut] = ['', '', false];
  child.stdout?.setEncoding('utf8').on('data', (piece: string) => {
    output += piece;
    onOutput?.(piece);
  });
  child.stderr?.setEncoding('utf8').on('data', (piece: string) => {
    errors += piece;
  });
  const timer = setTimeout(() => {
    timedOut = true;
    killTree(child);
  }, timeoutMs);
  const cancel = () => (hasGroups && child.exitCode === null ? gracefulStopProcess(child) : killTree(child));
  child.on('exit', () => signal.aborted && killTree(child));
  signal.addEventListener('abort', cancel);
  try {
    const [code] = await once(child, 'close').catch((failure) => {
      throw downloadFailed(messageOf(failure) || 'Failed to start yt-dlp');
    });
    signal.throwIfAborted();
    if (timedOut) throw downloadFailed('yt-dlp timed out');
    if (code !== 0) throw downloadFailed(errors.trim() || `yt-dlp exited with code ${code}`);
    return output;
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  }
}

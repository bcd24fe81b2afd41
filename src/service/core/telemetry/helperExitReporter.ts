import type { ChildProcess } from 'node:child_process';
import { wasStoppedDeliberately } from '../processes/stopProcess.ts';
import type { CrashMessage } from './crashClient.ts';

/** A helper program that ended on its own, by exactly one of `code` and `signal`. */
export interface HelperExit {
  /** Its fixed name, never a path. */
  helper: string;
  code: number | null;
  signal: string | null;
}

const HELPER_NAME = /^[a-z0-9][a-z0-9-]{0,39}$/;
const SIGNAL_NAME = /^SIG[A-Z0-9]{1,10}$/;
/** Whoever sent one of these wanted the helper to stop. */
const STOP_SIGNALS = new Set(['SIGTERM', 'SIGINT', 'SIGHUP', 'SIGPIPE']);

/** Null for an end that is no crash. A SIGKILL that the application did not send is the system reclaiming memory. */
export function classifyHelperExit({
  helper,
  code,
  signal,
  deliberate = false,
}: HelperExit & { deliberate?: boolean }): HelperExit | null {
  if (!HELPER_NAME.test(helper) || deliberate) return null;
  if (signal) {
    return STOP_SIGNALS.has(signal) || !SIGNAL_NAME.test(signal) ? null : { helper, code: null, signal };
  }
  return code ? { helper, code, signal: null } : null;
}

/** Tells `report` when this child crashes. Answers the child. */
export function watchHelperProcess(
  child: ChildProcess,
  helper: string,
  report: (exit: HelperExit) => void,
): ChildProcess {
  return child.once('exit', (code, signal) => {
    const exit = classifyHelperExit({ helper, code, signal, deliberate: wasStoppedDeliberately(child) });
    if (exit) report(exit);
  });
}

/** Holds neither arguments nor paths nor output of the helper. */
export function helperExitEvent({ helper, code, signal }: HelperExit): CrashMessage {
  return {
    message: `Helper process ${helper} exited with ${signal ?? `code ${code}`}`,
    tags: {
      'helper.name': helper,
      ...(code !== null && { 'helper.exit_code': String(code) }),
      ...(signal !== null && { 'helper.signal': signal }),
    },
    fingerprint: ['helper-exit', helper, signal ?? String(code)],
  };
}

import { attempt } from '../../shared/attempt.ts';

const UPDATE_STARTUP_DELAY_MS = 30_000;
const UPDATE_CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;
const RESTART_POLL_MS = 5000;

/** Checks soon after the start and then every few hours. */
export function createUpdateScheduler(check: () => void) {
  let first: NodeJS.Timeout | undefined;
  let further: NodeJS.Timeout | undefined;
  return {
    start(): void {
      first ??= setTimeout(check, UPDATE_STARTUP_DELAY_MS).unref();
      further ??= setInterval(check, UPDATE_CHECK_INTERVAL_MS).unref();
    },
    stop(): void {
      clearTimeout(first);
      clearInterval(further);
    },
  };
}

interface RestartGateNeeds<Result> {
  isBusy(): boolean;
  install(): Promise<Result>;
  onDeferred(): void;
}

/** Holds a restart back until nothing is busy any more. */
export function createRestartGate<Result>({ isBusy, install, onDeferred }: RestartGateNeeds<Result>) {
  let poll: NodeJS.Timeout | undefined;
  const cancel = () => {
    clearInterval(poll);
    poll = undefined;
  };
  // What cannot be told may be a recording
  const mustWait = () => attempt(isBusy, true);
  return {
    cancel,
    async request(): Promise<Result | 'deferred' | 'pending'> {
      if (poll) return 'pending';
      if (!mustWait()) return install();
      poll = setInterval(() => {
        if (mustWait()) return;
        cancel();
        void install();
      }, RESTART_POLL_MS).unref();
      onDeferred();
      return 'deferred';
    },
  };
}

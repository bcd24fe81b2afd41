const STARTUP_DELAY_MS = 30_000;
const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;
const BUSY_POLL_MS = 5000;

/** Checks soon after the start and then every few hours. Answers the end of it. */
export function scheduleChecks(check: () => void): () => void {
  const first = setTimeout(check, STARTUP_DELAY_MS).unref();
  const further = setInterval(check, CHECK_INTERVAL_MS).unref();
  return () => {
    clearTimeout(first);
    clearInterval(further);
  };
}

/** Acts once nothing is busy any more. Answers the end of the wait. */
export function waitUntilIdle(isBusy: () => boolean, act: () => void): () => void {
  const poll = setInterval(() => {
    if (isBusy()) return;
    clearInterval(poll);
    act();
  }, BUSY_POLL_MS).unref();
  return () => clearInterval(poll);
}

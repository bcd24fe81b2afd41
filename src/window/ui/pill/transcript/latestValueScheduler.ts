/** Commits the first value at once, and after it only the newest of each interval. */
export function createLatestValueScheduler<Value>(commit: (value: Value) => void, intervalMs: number) {
  // Minus infinity makes the first wait negative, so the first push commits without a timer.
  let committedAt = Number.NEGATIVE_INFINITY;
  let pending: { value: Value } | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function cancel(): void {
    clearTimeout(timer);
    timer = undefined;
    pending = null;
  }
  function flush(): void {
    // Taken before cancel, which empties pending and drops a timer that an immediate push has
    // overtaken.
    const due = pending;
    cancel();
    if (!due) return;
    committedAt = performance.now();
    commit(due.value);
  }
  function push(value: Value, { immediate = false } = {}): void {
    pending = { value };
    // With an interval of 50 and a commit at 1000, a push at 1020 waits 30 ms; one at 1040 only
    // replaces the value, as the timer is kept.
    const remaining = committedAt + intervalMs - performance.now();
    if (immediate || remaining <= 0) flush();
    else timer ??= setTimeout(flush, remaining);
  }
  return { push, flush, cancel };
}

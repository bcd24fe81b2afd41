import { vi } from 'vitest';

// They give up after a second, and the runner has no setting for that.
const timeout = 30_000;
const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout, ...options });
vi.waitUntil = (check, options) =>
  waitUntil(check, typeof options === 'number' ? options : { timeout, ...options });

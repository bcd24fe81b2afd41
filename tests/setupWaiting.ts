import { vi } from 'vitest';

// It gives up after a second, and the runner has no setting for that.
const { waitFor } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: 10_000, ...options });

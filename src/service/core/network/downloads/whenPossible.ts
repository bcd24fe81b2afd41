import { withRetry } from '../../../../shared/async/withRetry.ts';
import { asDownloadError, isPassing } from './downloadError.ts';

/**
 * For what is fetched unasked. At a start there is often no network yet, and a laptop that only ever sleeps would go
 * without for weeks.
 */
export const whenPossible = <Result>(download: () => Promise<Result>): Promise<Result> =>
  withRetry(download, {
    maxRetries: Infinity,
    initialDelay: 15_000,
    maxDelay: 600_000,
    shouldRetry: (failure) => isPassing(asDownloadError(failure)),
  });

/*
 * Checks that a cancel counts and aborts what runs under one id only, and that releases of
 * cancelled work leave newer work alone.
 */
import { expect, test } from 'vitest';
import { createUploadCancelRegistry } from './uploadCancelRegistry.ts';

test('one cancel ends all that runs under an id, and a late release spares what came after it', () => {
  const uploads = createUploadCancelRegistry();
  const [job, diarization, other] = [uploads.register('a'), uploads.register('a'), uploads.register('b')];
  expect([uploads.cancel('a'), uploads.cancel('a'), uploads.register('').signal]).toEqual([2, 0, undefined]);
  expect([job, diarization, other].map(({ signal }) => signal?.aborted)).toEqual([true, true, false]);

  // Takes 'a' anew with a set of its own. The two late releases touch only the old set, so the
  // last cancel still finds 1.
  uploads.register('a');
  job.release();
  diarization.release();
  expect(uploads.cancel('a')).toBe(1);
});

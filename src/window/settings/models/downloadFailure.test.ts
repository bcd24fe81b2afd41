/*
 * Checks which explanation a failed download gets from its code and text, and how the time left is
 * written.
 */
import { expect, test } from 'vitest';
import { explainFailure } from './downloadFailure.ts';
import { formatETA } from './formatETA.ts';

// Several rows depend on the order of the explanations: 'HTTP 429' also contains 'HTTP 4', yet has
// to be read as rate limiting before the general server error. The first two rows show that only
// the code changes the title, while the text alone is enough for the description. Too little disk
// space keeps its own text, because that names the sizes.
test.each([
  [{ code: 'EXTRACTION_FAILED' }, 'Installation Failed', 'installation failed. Click download'],
  [{ error: 'installation failed' }, 'Download Failed', 'installation failed. Click download'],
  [{ error: 'unable to get local issuer certificate' }, 'Download Failed', 'SSL inspection'],
  [{ error: 'aborted', code: 'ETIMEDOUT' }, 'Download Failed', 'timed out'],
  [{ error: 'getaddrinfo ENOTFOUND models' }, 'Download Failed', 'Could not reach'],
  [{ error: 'fetch failed' }, 'Download Failed', 'Could not reach'],
  [{ error: 'socket hang up', code: 'ECONNRESET' }, 'Download Failed', 'Could not reach'],
  [{ error: 'Network error: connect ECONNREFUSED 10.0.0.1:443' }, 'Download Failed', 'Could not reach'],
  [{ error: 'Network error: Connect Timeout Error' }, 'Download Failed', 'timed out'],
  [{ error: 'Network error: EACCES: permission denied' }, 'Download Failed', 'permission denied'],
  [
    { error: 'Download failed integrity check (sha256 a, expected b)' },
    'Download Failed',
    'incomplete or corrupted',
  ],
  [{ error: 'Download failed with status 429' }, 'Download Failed', 'rate limiting'],
  [{ error: 'Not enough disk space: 3 of 9 MB' }, 'Download Failed', 'Not enough disk space: 3 of 9 MB'],
  [{ error: 'Network error: ENOSPC: no space left on device, write' }, 'Download Failed', 'disk is full'],
  [{ error: 'The file is too small' }, 'Download Failed', 'incomplete or corrupted'],
  [{ error: 'HTTP 429' }, 'Download Failed', 'rate limiting'],
  [{ error: 'HTTP 503' }, 'Download Failed', 'Server error (HTTP 503)'],
  [{ error: '' }, 'Download Failed', 'Download failed: Unknown error'],
])('%j is explained', (failure, title, description) => {
  // Only a part of the description is compared, so the wording around it may change.
  expect(explainFailure(failure)).toEqual({ title, description: expect.stringContaining(description) });
});

// The limit of 60 is tested before rounding, so 59.6 reads '60s'. Minutes are taken after
// rounding: 119.7 becomes 120 and reads '2m 0s', not '1m 60s'.
test.each([
  [59.6, '60s'],
  [75, '1m 15s'],
  [119.7, '2m 0s'],
  [125, '2m 5s'],
])('%d seconds read %s', (seconds, text) => {
  expect(formatETA(seconds)).toBe(text);
});

import { expect, it } from 'vitest';
import { OUT_OF_CREDIT_CODE, outOfCreditDetails } from './outOfCredit.ts';

const EXCEEDED = 'You exceeded your current quota, please check your plan and billing details.';

it.each([
  [429, { error: { message: EXCEEDED, code: 'insufficient_quota' } }, true],
  [400, { error: { message: 'Your credit balance is too low to access the API.' } }, true],
  [402, { detail: 'Payment required' }, true],
  [429, { error: { message: 'Rate limit reached for requests' } }, false],
  [
    429,
    { error: { message: `${EXCEEDED} Please retry in 12.3s.`, details: [{ retryDelay: '12s' }] } },
    false,
  ],
  [503, { error: 'credit balance service is down' }, false],
])('takes a refusal with %s and %j for that of an empty account: %s', (status, body, isEmpty) => {
  expect(outOfCreditDetails(status, JSON.stringify(body))?.code).toBe(
    isEmpty ? OUT_OF_CREDIT_CODE : undefined,
  );
});

/*
 * Pins down which failures count as an unreachable provider and which are worth another attempt.
 */
import { expect, test } from 'vitest';
import { codedError } from '../../../../shared/codedError.ts';
import { isConnectionTrouble, mayPassByItself } from './connectionTrouble.ts';

// The two flags are the expected answers in that order. They part at the spent quota: the provider
// did answer, yet a later try may work.
test.each([
  ['a network that is down', codedError('connect', { code: 'ENETUNREACH' }), true, true],
  [
    'a hotel that wants a login',
    codedError('Bad name', { code: 'ERR_TLS_CERT_ALTNAME_INVALID' }),
    true,
    true,
  ],
  ['a socket that broke off', new Error('WebSocket closed before ready (code: 1006)'), true, true],
  ['a spent quota', codedError('Refused', { code: 'PROVIDER_RATE_LIMITED' }), false, true],
  ['a wrong key', codedError('Refused', { code: 'INVALID_KEY' }), false, false],
])('%s', (_what, failure, isUnreachable, mayPass) => {
  expect([isConnectionTrouble(failure), mayPassByItself(failure)]).toEqual([isUnreachable, mayPass]);
});

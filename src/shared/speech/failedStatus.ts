import type { ErrorDetails } from '../codedError.ts';
import { outOfCreditDetails } from '../outOfCredit.ts';

/** What a speech provider's refusal means to the user. */
export function detailsOfStatus(status: number, body = ''): ErrorDetails {
  const outOfCredit = outOfCreditDetails(status, body);
  if (outOfCredit) return outOfCredit;
  if (status === 401) return { code: 'INVALID_KEY' };
  if (status === 429) {
    return {
      code: 'PROVIDER_RATE_LIMITED',
      messageKey: 'hooks.audioRecording.errorDescriptions.providerRateLimited',
    };
  }
  // No provider sends anybody elsewhere; a network that wants a sign-in first does.
  if (status >= 300 && status < 400) return { code: 'NETWORK_ERROR' };
  return status >= 500 ? { code: 'SERVER_ERROR' } : {};
}

import type { ErrorDetails } from '../codedError.ts';
import { outOfCreditDetails } from '../outOfCredit.ts';

/** What a speech provider's refusal means to the user. The key of a server of his own stands beside its address. */
export function detailsOfStatus(status: number, body = '', provider = ''): ErrorDetails {
  const outOfCredit = outOfCreditDetails(status, body);
  if (outOfCredit) return outOfCredit;
  if (status === 401) {
    const isOwn = provider === 'custom';
    return { code: 'INVALID_KEY', ...(isOwn && { messageKey: 'reasoning.custom.endpointUnauthorized' }) };
  }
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

import type { ErrorDetails } from './codedError.ts';

export const OUT_OF_CREDIT_CODE = 'PROVIDER_OUT_OF_CREDIT';
const SAYS_SO = /insufficient.?(quota|credits?|balance|funds)|credit balance|check your plan and billing/i;
/** The same words stand in a refusal that only asks for patience. */
const ASKS_TO_WAIT = /retryDelay|retry in|per[ _]?minute/i;

/** The refusal of a provider whose account is empty: no waiting fills it. Null for any other. */
export const outOfCreditDetails = (status: number, body: string): ErrorDetails | null =>
  status === 402 || (status >= 400 && status < 500 && SAYS_SO.test(body) && !ASKS_TO_WAIT.test(body))
    ? {
        code: OUT_OF_CREDIT_CODE,
        messageKey: 'hooks.audioRecording.errorDescriptions.providerOutOfCredit',
      }
    : null;

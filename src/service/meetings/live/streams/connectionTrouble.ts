import { detailsOf } from '../../../../shared/codedError.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { classifyNetworkError } from '../../../../shared/networkErrors.ts';

const PASSING_CODES = new Set<string | undefined>(['NETWORK_ERROR', 'SERVER_ERROR', 'PROVIDER_RATE_LIMITED']);
/** A socket that broke off, or a server that is overloaded or starts again. */
const PASSING_END = /connection timeout|\(code: (1001|1006|1011|1012|1013)\)/;

/** Whether a connection that failed is worth another try. A missing key or model is not, and has to be told. */
export const mayPassByItself = (failure: unknown): boolean =>
  classifyNetworkError(failure) !== null ||
  PASSING_CODES.has(detailsOf(failure).code) ||
  PASSING_END.test(messageOf(failure));

import { detailsOf } from '../../../../shared/codedError.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { classifyNetworkError } from '../../../../shared/networkErrors.ts';

/** The second: a hotel's network answers in everybody's place until the user has signed in. */
const CONNECTION_CODES = new Set<string | undefined>(['NETWORK_ERROR', 'ERR_TLS_CERT_ALTNAME_INVALID']);
const BUSY_CODES = new Set<string | undefined>(['SERVER_ERROR', 'PROVIDER_RATE_LIMITED']);
/** A socket that broke off, or a server that is overloaded or starts again. */
const PASSING_END = /connection timeout|\(code: (1001|1006|1011|1012|1013)\)/;

/** Whether the provider could not be reached. */
export const isConnectionTrouble = (failure: unknown): boolean =>
  classifyNetworkError(failure) !== null ||
  CONNECTION_CODES.has(detailsOf(failure).code) ||
  PASSING_END.test(messageOf(failure));

/** Whether a connection that failed is worth another try. A missing key or model is not, and has to be told. */
export const mayPassByItself = (failure: unknown): boolean =>
  isConnectionTrouble(failure) || BUSY_CODES.has(detailsOf(failure).code);

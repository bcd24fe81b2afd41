import { detailsOf } from '../codedError.ts';
import { OUT_OF_CREDIT_CODE } from '../outOfCredit.ts';

/** Only the user can do something about these. */
const LASTING = new Set<string | undefined>([
  'API_KEY_MISSING',
  'INVALID_KEY',
  'AUTH_EXPIRED',
  'AUTH_REQUIRED',
  'NO_API',
  OUT_OF_CREDIT_CODE,
]);

/** Whether a provider that does not listen is worth another try, while the recording goes on. */
export const mayPassByItself = (failure: unknown): boolean => !LASTING.has(detailsOf(failure).code);

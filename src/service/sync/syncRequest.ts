import { type Fields, isRecord } from '../../shared/looseJson.ts';
import { type ApiRequest, badResponse, CloudApiError } from '../account/cloudRequest.ts';
import { hasCode } from './syncError.ts';

export const SYNC_BASE = '/v1/sync';
const BUSY_ATTEMPTS = 3;
/** All else waits its turn meanwhile. A longer wait is left to the schedule. */
const LONGEST_WAIT_MS = 30_000;

export type Sleep = (milliseconds: number, signal?: AbortSignal) => Promise<unknown>;

/** What the cloud asked to be waited; 0 when it did not. */
export function retryAfterMs(error: unknown): number {
  const seconds = error instanceof CloudApiError ? Number(error.retryAfter) : 0;
  return seconds > 0 ? seconds * 1000 : 0;
}

export const retryingWhenBusy =
  (request: ApiRequest, sleep: Sleep): ApiRequest =>
  async (method, path, body, options) => {
    for (let attempt = 1; ; attempt++) {
      try {
        return await request(method, path, body, options);
      } catch (error) {
        const wait = retryAfterMs(error) || 1000;
        if (!hasCode(error, 'busy') || attempt === BUSY_ATTEMPTS || wait > LONGEST_WAIT_MS) throw error;
        await sleep(wait, options?.signal);
      }
    }
  };

/** A hotel's login page answers 200 too. That must never read as "no keys", "no changes" or "no folders". */
export async function fetchRecord(request: ApiRequest, path: string, requiredList?: string): Promise<Fields> {
  const answer = await request('GET', path);
  if (!isRecord(answer) || (requiredList && !Array.isArray(answer[requiredList]))) throw badResponse();
  return answer;
}

/*
 * Requests JSON and turns a status outside 200 to 299 into a `DownloadError` that carries it.
 */
import { DownloadError } from './downloadError.ts';
import { USER_AGENT } from './downloadFile.ts';

/** Fetches a record of a release. */
export async function fetchJson(
  url: string,
  { headers = {}, fetch: request = fetch }: { headers?: Record<string, string>; fetch?: typeof fetch } = {},
): Promise<unknown> {
  const response = await request(url, { headers: { 'User-Agent': USER_AGENT, ...headers } });
  if (response.ok) return response.json();
  // The body is not read on this path, and cancelling it releases the connection.
  await response.body?.cancel();
  throw new DownloadError(`HTTP ${response.status} fetching ${url}`, {
    isHttpError: true,
    statusCode: response.status,
  });
}

import { hostOf } from '../config/urlUtils.ts';

export const TINFOIL_PROXY_REQUIRED_ERROR =
  'Tinfoil transcription must go through the attested main-process proxy';

/** An address that would reach Tinfoil without its enclave having been verified. */
export function isTinfoilInferenceUrl(
  address: string,
  providers: ReadonlyArray<{ id: string; baseUrl: string }>,
): boolean {
  const host = hostOf(providers.find(({ id }) => id === 'tinfoil')?.baseUrl ?? '');
  return host !== undefined && host === hostOf(address);
}

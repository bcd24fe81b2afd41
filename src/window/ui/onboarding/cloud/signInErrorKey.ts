import type { AccountActionResult } from '../../../../shared/bridge/accountRecords.ts';

/** Null where there is nothing to tell: what the user cancelled is no failure. */
export function signInErrorKey({ success, code }: AccountActionResult): string | null {
  if (success || code === 'sign_in_cancelled' || code === 'canceled') return null;
  return code === 'network' || code === 'timeout'
    ? 'onboarding.cloud.offline'
    : 'onboarding.cloud.signInFailed';
}

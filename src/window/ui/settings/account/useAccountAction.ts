import { useState } from 'react';

/** No failure to tell of. */
const BY_THE_USER = ['canceled', 'sign_in_cancelled'];

/** One action of a section at a time. The code of its failure stays until the next one starts. */
export function useAccountAction<Name extends string>() {
  const [pending, setPending] = useState<Name | null>(null);
  const [errorCode, setErrorCode] = useState<string | null>(null);

  async function run(name: Name, act: () => Promise<{ success: boolean; code?: string }>): Promise<void> {
    setPending(name);
    setErrorCode(null);
    const { success, code = 'unknown' } = await act().catch(() => ({ success: false, code: undefined }));
    setPending(null);
    if (!success && !BY_THE_USER.includes(code)) setErrorCode(code);
  }

  return { pending, isBusy: pending !== null, errorCode, run };
}

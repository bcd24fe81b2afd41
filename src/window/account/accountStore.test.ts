/*
 * Runs the account hooks and actions against a fake service, over the page's own transport. One
 * shared copy of the account is followed from its initial values through the first answer, a push
 * and the answers of two actions.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it, onTestFinished } from 'vitest';
import { fakeService } from '../bridge/testing/fakeService.ts';
import { getAccountState, signIn, signOut, useAccountLoaded, useAccountState } from './accountStore.ts';

it('asks once for all views, and follows pushes and the answers of actions', async () => {
  const signedOut = {
    available: true,
    signedIn: false,
    user: null,
    org: null,
    lastRefreshAt: null,
    lastRefreshError: null,
  };
  const service = fakeService({
    accountGetState: () => signedOut,
    accountSignIn: () => ({ success: false, code: 'unavailable' }),
    accountSignOut: () => ({ success: true, state: signedOut }),
  });
  onTestFinished(service.stop);
  const { result } = renderHook(() => ({ ...useAccountState(), loaded: useAccountLoaded() }));
  expect(result.current).toMatchObject({ available: false, loaded: false });
  // Mounting the hooks has already started the mirror, so this call joins that first request and
  // the service sees a single accountGetState.
  await act(getAccountState);
  expect([result.current, service.calls]).toEqual([
    { ...signedOut, apiBaseUrl: null, loaded: true },
    [['accountGetState']],
  ]);

  act(() => service.push('onAccountChanged', { ...signedOut, signedIn: true }));
  // A refusal that carries no state leaves the copy alone, so the pushed signedIn: true is still
  // there.
  expect([await signIn(), result.current.signedIn]).toEqual([{ success: false, code: 'unavailable' }, true]);
  await act(signOut);
  expect(result.current.signedIn).toBe(false);
});

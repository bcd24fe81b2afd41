import { useEffect, useState, useSyncExternalStore } from 'react';
import type { AccountActionResult, AccountState } from '../../shared/bridge/accountRecords.ts';
import { bridge } from '../bridge/index.ts';
import { ServiceMirror } from '../bridge/serviceMirror.ts';
import { noteKnownTrouble } from './knownTrouble.ts';

export const ACCOUNT_PAGE_PATH = '/account';

const NO_ACCOUNT: Readonly<AccountState> = {
  available: false,
  apiBaseUrl: null,
  signedIn: false,
  user: null,
  org: null,
  lastRefreshAt: null,
  lastRefreshError: null,
};

const mirror = new ServiceMirror<AccountState>({
  initial: NO_ACCOUNT,
  ask: () => bridge.accountGetState(),
  follow: bridge.onAccountChanged,
});

let isLoaded = false;

/** The account as it is now, once the service has first answered. */
export async function getAccountState(): Promise<AccountState> {
  await mirror.start();
  isLoaded = true;
  return mirror.get();
}

/** Signed out and without a cloud until the service has answered. */
export const useAccountState = (): AccountState => useSyncExternalStore(mirror.subscribe, mirror.get);

/** For a view that must not take the state before the first answer for the real one. */
export function useAccountLoaded(): boolean {
  const [loaded, setLoaded] = useState(isLoaded);
  useEffect(() => void getAccountState().then(() => setLoaded(true)), []);
  return loaded;
}

async function adoptAnswer(asked: Promise<AccountActionResult>): Promise<AccountActionResult> {
  const answer = await asked;
  if (answer.state) mirror.adopt(answer.state);
  return answer;
}

export const signIn = () => adoptAnswer(bridge.accountSignIn());
export const cancelSignIn = () => adoptAnswer(bridge.accountCancelSignIn());
export const reopenSignIn = () => adoptAnswer(bridge.accountReopenSignIn());
export function signOut(): Promise<AccountActionResult> {
  noteKnownTrouble('signed_out');
  return adoptAnswer(bridge.accountSignOut());
}
export const openWeb = (page: '/account' | '/team') => adoptAnswer(bridge.accountOpenWeb(page));

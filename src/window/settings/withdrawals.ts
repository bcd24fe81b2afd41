import { create } from 'zustand';

/** What a provider no longer offers, in names for people. */
type Withdrawal =
  | { provider: string; from: string; to: string }
  /** Nothing of the provider's takes their place. */
  | { provider: string; lost: 'speakers' };

/** What the user has yet to be told. */
export const withdrawalStore = create<{ untold: readonly Withdrawal[] }>()(() => ({ untold: [] }));

export const recordWithdrawal = (withdrawal: Withdrawal): void =>
  withdrawalStore.setState(({ untold }) => ({ untold: [...untold, withdrawal] }));

/** Each notice is taken once. */
export function takeWithdrawals(): readonly Withdrawal[] {
  const { untold } = withdrawalStore.getState();
  if (untold.length > 0) withdrawalStore.setState({ untold: [] });
  return untold;
}

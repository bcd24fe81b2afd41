/*
 * Gives a view the state of the system calendar and the actions to connect and disconnect it.
 * Whether it is connected lives in the settings store, which other views share; the source names,
 * the running attempt and the problem belong to each use of the hook. On mount it asks for the
 * status and follows pushes, and both go through the same function.
 */
import { useEffect, useState } from 'react';
import { bridge } from '../bridge/index.ts';
import { inBackground } from '../inBackground.ts';
import { getSettings, useSettingsStore } from '../settings/index.ts';
import { asFailure, useDisconnecting } from './useCalendarAccounts.ts';

/** The system calendar of macOS, with the names of the accounts that it gathers. */
export function useAppleCalendar() {
  const [sourceNames, setSourceNames] = useState<readonly string[]>([]);
  const [isConnecting, setConnecting] = useState(false);
  const [problem, setProblem] = useState<'denied' | 'failed' | null>(null);
  const disconnecting = useDisconnecting();

  useEffect(() => {
    const take = (status: { connected: boolean; sourceNames?: string[] }) => {
      getSettings().setAppleCalendarConnected(status.connected);
      // A status without names clears those of an earlier one.
      setSourceNames(status.sourceNames ?? []);
    };
    inBackground(
      bridge.acalGetConnectionStatus().then(take),
      'Failed to read the state of the system calendar',
      'calendar',
    );
    return bridge.onAcalConnectionChanged(take);
  }, []);

  return {
    isConnected: useSettingsStore((settings) => settings.appleCalendarConnected),
    sourceNames,
    isConnecting,
    problem,
    forgetProblem: () => setProblem(null),
    async connect(): Promise<void> {
      setConnecting(true);
      // A rejection becomes a failed result here, so the line that ends the connecting state is
      // reached either way. It carries no reason and therefore shows as 'failed'.
      const { success, reason } = await bridge.acalConnect().catch(asFailure);
      setConnecting(false);
      if (success) getSettings().setAppleCalendarConnected(true);
      else setProblem(reason === 'denied' ? 'denied' : 'failed');
    },
    async disconnect(): Promise<void> {
      // After a failure the calendar stays connected here, and the toast has already been shown.
      if (!(await disconnecting(bridge.acalDisconnect()))) return;
      getSettings().setAppleCalendarConnected(false);
      setSourceNames([]);
    },
  };
}

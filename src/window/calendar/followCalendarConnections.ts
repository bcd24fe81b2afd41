/*
 * Copies the state of the calendar connections from the service into the settings, by asking at
 * the start and then by following pushes, until the returned function ends the subscriptions.
 */
import type { CalendarAccount } from '../../shared/bridge/calendarRecords.ts';
import { bridge } from '../bridge/index.ts';
import { getSettings } from '../settings/index.ts';

type Status = { accounts?: CalendarAccount[] };

/**
 * A status without accounts leaves the list as it is, while an empty array, being truthy, clears
 * it.
 */
const keepGoogle = ({ accounts }: Status) => accounts && getSettings().setGcalAccounts(accounts);
const keepMicrosoft = ({ accounts }: Status) => accounts && getSettings().setMcalAccounts(accounts);

/** The service knows best: without a keyring an account lasts one run, whatever the window remembers. */
export function followCalendarConnections(): () => void {
  bridge.gcalGetConnectionStatus().then(keepGoogle, () => undefined);
  bridge.mcalGetConnectionStatus().then(keepMicrosoft, () => undefined);
  const stops = [
    bridge.onGcalConnectionChanged(keepGoogle),
    bridge.onMcalConnectionChanged(keepMicrosoft),
    bridge.onAcalConnectionChanged(({ connected }) => getSettings().setAppleCalendarConnected(connected)),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

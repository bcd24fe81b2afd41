import { create } from 'zustand';

/** The display names of a model that its provider withdrew and of the one that took its place. */
export interface TinfoilModelSwitch {
  from: string;
  to: string;
}

/** What the user has yet to be told. */
export const tinfoilModelSwitchStore = create<{ events: readonly TinfoilModelSwitch[] }>()(() => ({
  events: [],
}));

export const recordTinfoilModelSwitch = (event: TinfoilModelSwitch): void =>
  tinfoilModelSwitchStore.setState(({ events }) => ({ events: [...events, event] }));

/** Each notice is taken once. */
export function takeTinfoilModelSwitches(): readonly TinfoilModelSwitch[] {
  const { events } = tinfoilModelSwitchStore.getState();
  if (events.length > 0) tinfoilModelSwitchStore.setState({ events: [] });
  return events;
}

import { type SetAsideKind, setAsideMembers } from '../../../shared/bridge/history.ts';
import type { Hub } from '../../core/hub/hub.ts';

/** A place with files that were made for the notes or dictations of another database. */
export interface SetAside {
  readonly folder: string;
  countOthers(): number;
}

/** Nobody sees what lies there, and without a word the user would take it for lost. */
export function registerSetAsideChannels(
  hub: Hub,
  places: Record<SetAsideKind, readonly SetAside[]>,
  openPath: (path: string) => Promise<unknown>,
): void {
  hub.handle(setAsideMembers, {
    countSetAside: (_window, kind) => places[kind].reduce((sum, place) => sum + place.countOthers(), 0),
    showSetAside: async (_window, kind) => {
      const place = places[kind].find((one) => one.countOthers() > 0);
      if (place) await openPath(place.folder);
      return { success: place !== undefined };
    },
  });
}

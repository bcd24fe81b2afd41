import { setAsideMembers } from '../../../shared/bridge/history.ts';
import type { Hub } from '../../core/hub/hub.ts';

/** A place with files that were made for the notes or dictations of another database. */
export interface SetAside {
  readonly folder: string;
  countOthers(): number;
}

/** Nobody sees these files, and without a word the user would take them for lost. */
export function registerSetAsideChannels(
  hub: Hub,
  places: readonly SetAside[],
  openPath: (path: string) => Promise<unknown>,
): void {
  hub.handle(setAsideMembers, {
    countSetAside: () => places.reduce((sum, place) => sum + place.countOthers(), 0),
    showSetAside: async () => {
      const place = places.find((one) => one.countOthers() > 0);
      if (place) await openPath(place.folder);
      return { success: place !== undefined };
    },
  });
}

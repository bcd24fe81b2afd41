import { create } from 'zustand';
import type { FoundPlace } from '../../shared/bridge/noteRecords.ts';

/** The place at which a note is to open, and the words that are marked there. */
export interface WantedPlace {
  noteId: number;
  query: string;
  place: FoundPlace;
}

/** The page of the note takes it, also one that is open already. */
export const useWantedPlace = create<{ wanted: WantedPlace | null }>()(() => ({ wanted: null }));

export const wantPlace = (wanted: WantedPlace | null): void => useWantedPlace.setState({ wanted });

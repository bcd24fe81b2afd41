export interface PendingNote {
  noteId: number;
  folderId: number | null;
}

/** A place that the control panel is to show. It waits here until a page asks, which may be one that is yet to load. */
export class PendingNavigation<Place> {
  readonly #announce: () => Promise<void>;
  #place: Place | null = null;

  constructor(announce: () => Promise<void>) {
    this.#announce = announce;
  }

  /** Takes the place of one that nobody has asked for yet. */
  readonly queue = (place: Place): Promise<void> => {
    this.#place = place;
    return this.#announce();
  };

  readonly consume = (): Place | null => {
    const place = this.#place;
    this.#place = null;
    return place;
  };
}

/** A place in a meeting at which its note is to open. */
interface NoteMoment {
  noteId: number;
  actionId?: string;
  /** Seconds, as the note's transcript meta stores them. */
  start: number;
}

const KEPT_MS = 60_000;

let pending: { moment: NoteMoment; requestedAt: number } | null = null;

/** Call it just before the note is opened. */
export function requestNoteMoment(moment: NoteMoment): void {
  pending = { moment, requestedAt: Date.now() };
}

export function takeNoteMoment(noteId: number): NoteMoment | null {
  if (pending?.moment.noteId !== noteId) return null;
  const { moment, requestedAt } = pending;
  pending = null;
  return Date.now() - requestedAt <= KEPT_MS ? moment : null;
}

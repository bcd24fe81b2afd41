import { bridge } from '../bridge/index.ts';

/** Two notices about one note may stand for a moment. */
const holds = new Map<number, number>();

function count(noteId: number, change: 1 | -1): number {
  const held = (holds.get(noteId) ?? 0) + change;
  if (held > 0) holds.set(noteId, held);
  else holds.delete(noteId);
  return held;
}

/** Nothing of the note leaves this device until the function that it answers is called. */
export async function holdNote(noteId: number): Promise<() => void> {
  if (count(noteId, 1) === 1) await bridge.syncHoldNote(noteId, true);
  return () => {
    if (count(noteId, -1) === 0) void bridge.syncHoldNote(noteId, false);
  };
}

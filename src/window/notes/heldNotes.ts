import { bridge } from '../bridge/index.ts';

/** Nothing of the note leaves this device until the function that it answers is called. */
export async function holdNote(noteId: number): Promise<() => void> {
  await bridge.syncHoldNote(noteId, true);
  return () => void bridge.syncHoldNote(noteId, false);
}

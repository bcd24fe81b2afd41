/** Desktops repeat a held key every 20 to 60 ms; nobody presses one twice that fast. */
const REPEAT_GAP_MS = 150;

/**
 * Answers whether an activation is a new press. The shell reports each press once; other sources may repeat it for
 * as long as the key stays down.
 */
export function createHotkeyRepeatGate(now = () => performance.now()): () => boolean {
  let last = Number.NEGATIVE_INFINITY;
  return () => {
    const sinceLast = now() - last;
    last = now();
    return sinceLast >= REPEAT_GAP_MS;
  };
}

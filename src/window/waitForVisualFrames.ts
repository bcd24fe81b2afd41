type RequestFrame = (callback: () => void) => unknown;

const oneFrame = (requestFrame: RequestFrame, timeoutMs: number): Promise<void> =>
  new Promise((resolve) => {
    const timeout = setTimeout(resolve, timeoutMs);
    requestFrame(() => {
      clearTimeout(timeout);
      resolve();
    });
  });

/** Settles once the page has painted. A hidden window paints nothing, so each frame is waited for only so long. */
export async function waitForVisualFrames(
  count = 2,
  requestFrame: RequestFrame = requestAnimationFrame,
  timeoutMs = 250,
): Promise<void> {
  for (let left = count; left > 0; left -= 1) await oneFrame(requestFrame, timeoutMs);
}

export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Draws once a frame from 0 to 1, counted from the first frame. Answers its own end. */
export function animate(durationMs: number, draw: (progress: number) => void): () => void {
  const duration = prefersReducedMotion() ? 1 : durationMs;
  let start: number | undefined;
  const step = (now: number) => {
    start ??= now;
    const progress = Math.min(1, (now - start) / duration);
    if (progress < 1) frame = requestAnimationFrame(step);
    draw(progress);
  };
  let frame = requestAnimationFrame(step);
  return () => cancelAnimationFrame(frame);
}

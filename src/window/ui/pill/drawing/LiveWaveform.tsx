import { useLayoutEffect, useRef } from 'react';
import { prefersReducedMotion } from './animate.ts';

const BARS = Array.from({ length: 11 }, (_, index) => index);
const REST_HEIGHT = 4;
const RISE = 18;

/**
 * Two steps for each sample. Running transitions would paint at the display's full rate, which costs more than the
 * whole recording.
 */
const SAMPLE_MS = 80;
const FIRST_STEP = 0.7;

/** Speech is quiet most of the time: an eighth of the full level fills a bar. */
export const barHeight = (level: number): number =>
  REST_HEIGHT + RISE * Math.min(1, (Math.max(0, level) * 8) ** 0.75);

interface LiveWaveformProps {
  getLevel(): number | null;
  active: boolean;
}

/** The last second of the microphone's level, the newest on the right. */
export function LiveWaveform({ getLevel, active }: LiveWaveformProps) {
  const root = useRef<HTMLSpanElement>(null);
  const latestLevel = useRef(getLevel);
  latestLevel.current = getLevel;

  useLayoutEffect(() => {
    if (!active) return;
    const bars = [...(root.current?.children ?? [])] as HTMLElement[];
    const draw = (heights: readonly number[]) => {
      for (const [index, bar] of bars.entries()) bar.style.height = `${heights[index]}px`;
    };
    let heights = BARS.map(() => REST_HEIGHT);
    draw(heights);

    const firstStep = prefersReducedMotion() ? 1 : FIRST_STEP;
    let isHalfway = false;
    const timer = setInterval(() => {
      if (isHalfway) draw(heights);
      else {
        const before = heights;
        heights = [...before.slice(1), barHeight(latestLevel.current() ?? 0)];
        draw(
          heights.map((height, index) => height * firstStep + (before[index] ?? height) * (1 - firstStep)),
        );
      }
      isHalfway = !isHalfway;
    }, SAMPLE_MS / 2);
    return () => clearInterval(timer);
  }, [active]);

  return (
    <span ref={root} className="waveform" aria-hidden="true">
      {BARS.map((bar) => (
        <span key={bar} />
      ))}
    </span>
  );
}

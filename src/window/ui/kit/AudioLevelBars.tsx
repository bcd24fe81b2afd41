/*
 * Draws a row of bars for the latest sound levels and keeps it moving outside React's rendering.
 * React only creates the `i` elements; a timer then reads a level, scales it by a slowly falling
 * peak, adds it to a history and writes the heights straight into the elements through `draw`.
 * With `auto`, an observer of the row's width decides how many bars there are, and the timer picks
 * up the new number at its next tick.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { classNames } from './classNames.ts';
import './audioLevelBars.css';

interface AudioLevelBarsProps {
  /** 0 and up; the bars find their own scale. */
  readLevel(): number;
  /** `auto` fills the width. */
  bars?: number | 'auto';
  className?: string;
}

const SAMPLE_MS = 150;
const BAR_PITCH_PX = 4;
const QUIET_BELOW = 0.14;

function draw(bar: HTMLElement, level: number): void {
  const isQuiet = level < QUIET_BELOW;
  bar.toggleAttribute('data-active', !isQuiet);
  // The square root lifts low levels: 0.25 stands 10 px high, not 5, and 1 reaches the full 20.
  bar.style.height = `${isQuiet ? 2 : Math.round(Math.sqrt(level) * 20)}px`;
  bar.style.opacity = String(isQuiet ? 0.35 : 0.55 + 0.45 * level);
}

/** The level of the last seconds, the newest at the end. It moves its bars without being drawn anew. */
export function AudioLevelBars({ readLevel, bars = 40, className }: AudioLevelBarsProps) {
  const row = useRef<HTMLDivElement>(null);
  const [fitting, setFitting] = useState(0);
  const count = bars === 'auto' ? fitting : bars;
  // Lets the timer call the newest `readLevel` without being restarted, which would lose the peak
  // and the history.
  const read = useEffectEvent(readLevel);

  useLayoutEffect(() => {
    const element = row.current;
    if (bars !== 'auto' || !element) return;
    const sizes = new ResizeObserver(() => setFitting(Math.floor(element.clientWidth / BAR_PITCH_PX)));
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [bars]);

  useEffect(() => {
    let peak = 0;
    let history: number[] = [];
    const timer = setInterval(() => {
      const level = read();
      const shown = [...(row.current?.querySelectorAll('i') ?? [])];
      // The peak falls by 1% a sample, so it halves in about ten seconds after a loud moment. The
      // floor of 0.01 prevents a division by zero in silence.
      peak = Math.max(level, peak * 0.99, 0.01);
      history = [...history, level / peak].slice(-shown.length);
      // Until the history is full, the bars on the left have a negative index and are drawn as
      // quiet: with 40 bars and 3 samples, bar 37 shows the first.
      for (const [index, bar] of shown.entries())
        draw(bar, history[history.length - shown.length + index] ?? 0);
    }, SAMPLE_MS);
    return () => clearInterval(timer);
  }, []);

  const shares = Array.from({ length: count }, (_, index) => `${((index + 1) / count) * 100}%`);
  return (
    <div ref={row} aria-hidden="true" className={classNames('kit-level-bars', className)}>
      {shares.map((share) => (
        <i
          key={share}
          style={{ color: `color-mix(in srgb, var(--color-accent) ${share}, var(--color-faint))` }}
        />
      ))}
    </div>
  );
}

import { useLayoutEffect, useRef } from 'react';

const BARS = Array.from({ length: 11 }, (_, index) => index);
const SAMPLE_MS = 80;
const REST_HEIGHT = 4;
const RISE = 18;

/** Speech is quiet most of the time: an eighth of the full level fills a bar. */
export const barHeight = (level: number): number =>
  REST_HEIGHT + RISE * Math.min(1, (Math.max(0, level) * 8) ** 0.75);

interface LiveWaveformProps {
  getLevel(): number | null;
  active: boolean;
  className?: string;
}

/** The last seconds of the microphone's level, the newest on the right. */
export function LiveWaveform({ getLevel, active, className = '' }: LiveWaveformProps) {
  const root = useRef<HTMLSpanElement>(null);
  const latestLevel = useRef(getLevel);
  latestLevel.current = getLevel;

  useLayoutEffect(() => {
    const bars = [...(root.current?.children ?? [])] as HTMLElement[];
    if (!active || bars.length === 0) return;
    const history = BARS.map(() => 0);
    const draw = () => {
      for (const [index, bar] of bars.entries()) bar.style.height = `${barHeight(history[index] ?? 0)}px`;
    };
    draw();
    const timer = setInterval(() => {
      history.shift();
      history.push(latestLevel.current() ?? 0);
      draw();
    }, SAMPLE_MS);
    return () => clearInterval(timer);
  }, [active]);

  return (
    <span ref={root} className={`waveform ${className}`} aria-hidden="true">
      {BARS.map((bar) => (
        <span key={bar} />
      ))}
    </span>
  );
}

import { useLayoutEffect, useRef } from 'react';
import { prefersReducedMotion } from './animate.ts';
import { MovingPicture } from './movingPicture.ts';

const BAR_WIDTH = 2;
const BAR_DISTANCE = 5;
const REST_HEIGHT = 4;
const RISE = 18;
const AREA_HEIGHT = 24;
export const RESTING_BARS: readonly number[] = Array.from({ length: 11 }, () => REST_HEIGHT);

/** Two steps for each sample look like one movement. */
const SAMPLE_MS = 80;
const FIRST_STEP = 0.7;

/**
 * Speech is quiet most of the time: an eighth of the full level fills a bar. In half pixels, so that the noise of a
 * silent room moves nothing.
 */
export const barHeight = (level: number): number =>
  Math.round(2 * (REST_HEIGHT + RISE * Math.min(1, (Math.max(0, level) * 8) ** 0.75))) / 2;

/** The heights after one more sample: the newest on the right. */
export const nextBars = (bars: readonly number[], level: number | null): readonly number[] => [
  ...bars.slice(1),
  barHeight(level ?? 0),
];

interface LiveWaveformProps {
  getLevel(): number | null;
  active: boolean;
}

/** The last second of the microphone's level. */
export function LiveWaveform({ getLevel, active }: LiveWaveformProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const latestLevel = useRef(getLevel);
  latestLevel.current = getLevel;

  useLayoutEffect(() => {
    if (!active || !canvas.current) return;
    const picture = new MovingPicture(canvas.current);
    const look = getComputedStyle(canvas.current);
    let drawnColor = '';
    const draw = (heights: readonly number[]) =>
      picture.draw((context) => {
        drawnColor = look.color;
        context.fillStyle = drawnColor;
        context.beginPath();
        for (const [index, height] of heights.entries()) {
          // On a scaled display only a bar that begins with a whole pixel of the screen is sharp
          const left = Math.round(index * BAR_DISTANCE * devicePixelRatio) / devicePixelRatio;
          context.roundRect(left, (AREA_HEIGHT - height) / 2, BAR_WIDTH, height, BAR_WIDTH / 2);
        }
        context.fill();
      });
    let bars = RESTING_BARS;
    draw(bars);

    const firstStep = prefersReducedMotion() ? 1 : FIRST_STEP;
    let secondStep: ReturnType<typeof setTimeout> | undefined;
    const samples = setInterval(() => {
      const before = bars;
      bars = nextBars(before, latestLevel.current());
      if (bars.join() === before.join() && look.color === drawnColor) return;
      draw(bars.map((height, index) => height * firstStep + (before[index] ?? height) * (1 - firstStep)));
      if (firstStep < 1) secondStep = setTimeout(draw, SAMPLE_MS / 2, bars);
    }, SAMPLE_MS);
    return () => {
      clearInterval(samples);
      clearTimeout(secondStep);
      picture.stop();
    };
  }, [active]);

  return <canvas ref={canvas} className="live-waveform" />;
}

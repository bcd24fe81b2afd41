/*
 * Paints a glow around the pill on a canvas while `active` holds. The effect makes one
 * `MovingPicture`, draws at once and then on an interval; each picture depends only on the time
 * since the effect began and on the palette. A change of palette ends the old run and starts the
 * motion again from zero.
 */
import { useLayoutEffect, useRef } from 'react';
import { VOICE_PILL_FOOTPRINT } from '../../../../shared/windows/pillFootprint.ts';
import { prefersReducedMotion } from './animate.ts';
import { MovingPicture } from './movingPicture.ts';

const PILL_RADIUS = VOICE_PILL_FOOTPRINT.idle.height / 2;
const RING_WIDTH = 2.5;
const GLOW_WIDTH = 7;
const HALO_WIDTH = 6;
/**
 * Leaves two pixels beyond the halo on every side, which also holds the wider comet stroke: that
 * ends 6.5 pixels outside the pill's radius.
 */
const SIDE = 2 * (PILL_RADIUS + HALO_WIDTH + 2);

const STEP_MS = 1000 / 30;
const TURN_MS = 1600;
const BREATH_MS = 1900;

/** Red, green and blue. */
const PALETTES = {
  product: { body: '224 74 47', head: '255 157 122' },
  agent: { body: '42 155 147', head: '143 224 214' },
};
type Palette = (typeof PALETTES)['product'];

/** A halo that breathes around the pill, and a comet that circles it. */
function drawGlow(context: CanvasRenderingContext2D, elapsedMs: number, palette: Palette): void {
  const centre = SIDE / 2;
  const ring = (radius: number) => context.arc(centre, centre, radius, 0, 2 * Math.PI);

  // Runs from 0 to 1 and back: 0 at the start, 1 after 950 ms, 0 again at 1900 ms. The halo then
  // reaches between 4.5 and 6 pixels past the pill.
  const breath = 0.5 - Math.cos((2 * Math.PI * elapsedMs) / BREATH_MS) / 2;
  const reach = PILL_RADIUS + HALO_WIDTH * (0.75 + 0.25 * breath);
  const halo = context.createRadialGradient(centre, centre, PILL_RADIUS, centre, centre, reach);
  halo.addColorStop(0, `rgb(${palette.body} / ${0.25 + 0.2 * breath})`);
  halo.addColorStop(1, `rgb(${palette.body} / 0)`);
  context.fillStyle = halo;
  context.beginPath();
  ring(reach);
  ring(PILL_RADIUS - 0.5);
  // With two circles in one path, the even-odd rule fills only the band between them and leaves
  // the pill's own area clear.
  context.fill('evenodd');

  // The growing start angle turns the whole gradient clockwise, so the bright stop at 0.94 leads
  // and the tail follows. Both ends are transparent, which hides the seam.
  const comet = context.createConicGradient((2 * Math.PI * elapsedMs) / TURN_MS, centre, centre);
  comet.addColorStop(0.25, `rgb(${palette.body} / 0)`);
  comet.addColorStop(0.55, `rgb(${palette.body} / 0.35)`);
  comet.addColorStop(0.82, `rgb(${palette.body})`);
  comet.addColorStop(0.94, `rgb(${palette.head})`);
  comet.addColorStop(1, `rgb(${palette.head} / 0)`);
  context.strokeStyle = comet;
  for (const [width, alpha] of [
    [GLOW_WIDTH, 0.2],
    [RING_WIDTH, 1],
  ] as const) {
    context.globalAlpha = alpha;
    context.lineWidth = width;
    context.beginPath();
    // Puts the inner edge of either stroke half a pixel inside the pill's radius, so extra width
    // grows outwards only.
    ring(PILL_RADIUS - 0.5 + width / 2);
    context.stroke();
  }
  context.globalAlpha = 1;
}

/** Around the pill while it thinks. */
export function ThinkingGlow({ active, agentMode }: { active: boolean; agentMode: boolean }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const palette = PALETTES[agentMode ? 'agent' : 'product'];

  useLayoutEffect(() => {
    if (!active || !canvas.current) return;
    const picture = new MovingPicture(canvas.current);
    const start = performance.now();
    const draw = () => picture.draw((context) => drawGlow(context, performance.now() - start, palette));
    draw();
    // With reduced motion the single picture drawn above stays still, and clearing an undefined
    // interval does nothing.
    const steps = prefersReducedMotion() ? undefined : setInterval(draw, STEP_MS);
    return () => {
      clearInterval(steps);
      picture.stop();
    };
  }, [active, palette]);

  return <canvas ref={canvas} className="thinking-glow" style={{ width: SIDE, height: SIDE }} />;
}

/*
 * Draws the product's glyph and the assistant's mark on top of each other and morphs between them
 * when `agentMode` changes. `identityMorph` turns one progress value into opacities and scales;
 * React renders the first of these, and the effect writes later ones straight into the SVG
 * elements. The progress reached lives in a ref, so an interrupted morph continues from where it
 * stands.
 */
import { useEffect, useRef } from 'react';
import { AGENT_MARK_PATH, GLYPH_DOT, GLYPH_RING } from '../../kit/brand/logo.ts';
import { animate, prefersReducedMotion } from './animate.ts';

const MORPH_MS = 480;
const CENTRE = 'translate(12 12)';

/**
 * The share of the way from `from` to `to`, held within 0 and 1. The two must differ, since their
 * distance is the divisor.
 */
const ramp = (progress: number, from: number, to: number) =>
  Math.min(1, Math.max(0, (progress - from) / (to - from)));
/**
 * Cubic in both halves, which meet at 0.5; a quarter of the time covers only 0.0625 of the way.
 */
const easeInOut = (t: number) => (t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2);

/** From the product's glyph (0) to the mark of the assistant (1). */
export function identityMorph(progress: number) {
  // The mark begins to appear before the glyph has gone: at 0.45 the ring still has an opacity of
  // 0.25.
  const arrival = ramp(progress, 0.45, 1);
  return {
    glyphOpacity: 1 - ramp(progress, 0, 0.6),
    dotOpacity: 1 - ramp(progress, 0.25, 0.8),
    glyphScale: 1 - 0.4 * ramp(progress, 0, 0.8),
    agentOpacity: arrival,
    agentScale: 0.7 + 0.3 * arrival,
  };
}

/**
 * SVG scales about the origin, so the middle of the 24-unit view box is moved there and back
 * again.
 */
const aboutCentre = (scale: number) => `${CENTRE} scale(${scale.toFixed(4)}) translate(-12 -12)`;

interface VoiceIdentityIconProps {
  size?: number;
  agentMode?: boolean;
  className?: string;
}

export function VoiceIdentityIcon({ size = 24, agentMode = false, className }: VoiceIdentityIconProps) {
  const glyph = useRef<SVGGElement>(null);
  const ring = useRef<SVGPathElement>(null);
  const dot = useRef<SVGCircleElement>(null);
  const agent = useRef<SVGGElement>(null);
  const progress = useRef(agentMode ? 1 : 0);
  // Must keep its first value: React then sees unchanged attributes on later renders and leaves
  // alone what `draw` has written.
  const first = useRef(identityMorph(progress.current)).current;

  // Each step is written into the drawing itself: React would draw the whole icon sixty times a second
  useEffect(() => {
    const draw = (reached: number) => {
      progress.current = reached;
      const morph = identityMorph(reached);
      glyph.current?.setAttribute('transform', aboutCentre(morph.glyphScale));
      ring.current?.setAttribute('opacity', String(morph.glyphOpacity));
      dot.current?.setAttribute('opacity', String(morph.dotOpacity));
      agent.current?.setAttribute('transform', aboutCentre(morph.agentScale));
      agent.current?.setAttribute('opacity', String(morph.agentOpacity));
    };
    const from = progress.current;
    const target = agentMode ? 1 : 0;
    // Holds on mount, so the icon appears in its proper identity without a morph.
    if (from === target) return;
    if (prefersReducedMotion()) return draw(target);
    // Only the remaining distance takes time: turning back at 0.25 takes 120 ms.
    const duration = MORPH_MS * Math.abs(target - from);
    return animate(duration, (share) => draw(from + (target - from) * easeInOut(share)));
  }, [agentMode]);

  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      aria-hidden="true"
      className={className}
      style={agentMode ? { color: 'var(--color-agent-brand)' } : undefined}
    >
      <g ref={glyph} transform={aboutCentre(first.glyphScale)}>
        <g transform="translate(3.584 20.052) scale(0.03554)">
          <path ref={ring} {...GLYPH_RING} stroke="currentColor" opacity={first.glyphOpacity} />
          <circle ref={dot} {...GLYPH_DOT} fill="#E8503A" opacity={first.dotOpacity} />
        </g>
      </g>
      <g ref={agent} transform={aboutCentre(first.agentScale)} opacity={first.agentOpacity}>
        <path d={AGENT_MARK_PATH} transform="scale(1.2)" fill="var(--color-agent-brand)" />
      </g>
    </svg>
  );
}

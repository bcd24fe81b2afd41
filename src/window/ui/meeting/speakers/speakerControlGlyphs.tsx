/*
 * Small inline icons for the speaker and transcript controls, drawn on a shared 24 by 24 frame
 * that takes its colour from the surrounding text. Each icon passes its remaining props to the
 * frame.
 */
import type { ComponentProps } from 'react';

interface GlyphProps extends ComponentProps<'svg'> {
  size?: number;
}

/**
 * The props are spread last, so a caller's own SVG attributes override the defaults above them,
 * and the children arrive the same way.
 */
export const GlyphFrame = ({ size = 16, ...props }: GlyphProps) => (
  <svg
    width={size}
    height={size}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={1.8}
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden="true"
    {...props}
  />
);

export const PlayGlyph = (props: GlyphProps) => (
  <GlyphFrame {...props}>
    <path d="M8 5.5v13L18.5 12z" fill="currentColor" stroke="none" />
  </GlyphFrame>
);

/**
 * The bars cover 6.5 to 10.1 and 13.9 to 17.5, which centres the pair on 12.
 */
export const PauseGlyph = (props: GlyphProps) => (
  <GlyphFrame {...props}>
    {[6.5, 13.9].map((x) => (
      <rect key={x} x={x} y={5} width={3.6} height={14} rx={1} fill="currentColor" stroke="none" />
    ))}
  </GlyphFrame>
);

export const PinGlyph = ({ filled = false, ...props }: GlyphProps & { filled?: boolean }) => (
  <GlyphFrame {...props}>
    <path d="M6 4.5h12M12 14v5.5" />
    <path d="M8 4.5v6L6 14h12l-2-3.5v-6" fill={filled ? 'currentColor' : 'none'} />
  </GlyphFrame>
);

export const CheckboxGlyph = ({ checked = false, ...props }: GlyphProps & { checked?: boolean }) => (
  <GlyphFrame {...props}>
    <rect x={4.5} y={4.5} width={15} height={15} rx={3.5} />
    {checked && <path d="M8.5 12.2l2.4 2.4 4.6-5" />}
  </GlyphFrame>
);

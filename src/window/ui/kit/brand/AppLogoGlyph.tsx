import { GLYPH_DOT, GLYPH_RING } from './logo.ts';

interface AppLogoGlyphProps {
  className?: string;
  /** Draws the dot in the colour of the text, too. */
  monochrome?: boolean;
  dotColor?: string;
  /** Makes the glyph an image with this name; without one, screen readers pass over it. */
  title?: string;
}

/** The product's glyph without its tile, in the colour of the text. */
export function AppLogoGlyph({ className, monochrome, dotColor = '#E04A2F', title }: AppLogoGlyphProps) {
  return (
    <svg
      viewBox="8.2 -465.7 457.2 478.3"
      fill="none"
      className={className}
      role={title ? 'img' : undefined}
      aria-label={title}
      aria-hidden={title ? undefined : true}
    >
      <path {...GLYPH_RING} stroke="currentColor" />
      <circle {...GLYPH_DOT} fill={monochrome ? 'currentColor' : dotColor} />
    </svg>
  );
}

export function AppLogoGlyphIcon({ size = 24, className }: { size?: number; className?: string }) {
  return (
    <span
      aria-hidden="true"
      className={className}
      style={{ display: 'inline-flex', width: size, height: size }}
    >
      <AppLogoGlyph />
    </span>
  );
}

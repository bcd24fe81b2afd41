/*
 * Draws the ring and dot on a rounded tile, with one of two fixed palettes chosen by `dark`.
 * Further SVG props come last and so override the ones set here, the accessibility attributes
 * included.
 */
import { type SVGProps, useId } from 'react';
import { GLYPH_DOT, GLYPH_RING } from './logo.ts';

interface AppLogoMarkProps extends SVGProps<SVGSVGElement> {
  dark?: boolean;
  /** Makes the mark an image with this name; without one, screen readers pass over it. */
  title?: string;
}

/**
 * Drawn twice, as fill and as outline. Its centre is 100 + 412 = 512 on both axes, and the group's
 * translation brings the glyph's centre there: 8.2 + 275.2 + 457.2 / 2 = 512.
 */
const TILE = { x: 100, y: 100, width: 824, height: 824, rx: 186 };

const LIGHT = {
  top: '#F9F6EF',
  bottom: '#EDE8DE',
  outline: '#1A1916',
  opacity: 0.07,
  glyph: '#1A1916',
  accent: '#E04A2F',
};
const DARK = {
  top: '#28261F',
  bottom: '#151412',
  outline: '#FFFFFF',
  opacity: 0.08,
  glyph: '#F4F0E8',
  accent: '#E8503A',
};

/** The product's mark on its tile. */
export function AppLogoMark({ dark = false, title, ...props }: AppLogoMarkProps) {
  // Gradient ids are shared by the whole document: with a fixed one, a dark mark could be filled
  // from a light mark's gradient.
  const gradient = `orvane-icon-${useId()}`;
  const colours = dark ? DARK : LIGHT;
  return (
    <svg
      viewBox="100 100 824 824"
      fill="none"
      role={title ? 'img' : undefined}
      aria-label={title}
      aria-hidden={title ? undefined : true}
      {...props}
    >
      <linearGradient id={gradient} x1="0" y1="0" x2="0" y2="1">
        <stop stopColor={colours.top} />
        <stop offset="1" stopColor={colours.bottom} />
      </linearGradient>
      <rect {...TILE} fill={`url(#${gradient})`} />
      <rect {...TILE} stroke={colours.outline} strokeOpacity={colours.opacity} strokeWidth="4" />
      <g transform="translate(275.2 738.6)">
        <path {...GLYPH_RING} stroke={colours.glyph} />
        <circle {...GLYPH_DOT} fill={colours.accent} />
      </g>
    </svg>
  );
}

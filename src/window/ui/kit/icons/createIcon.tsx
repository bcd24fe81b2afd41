import type { FunctionComponent, ReactNode, SVGProps } from 'react';

export interface IconProps extends Omit<SVGProps<SVGSVGElement>, 'ref' | 'strokeWidth'> {
  /** Pixels; 24 without it. */
  size?: number;
  /** In units of the drawing, which has 24 of them; 2 without it. */
  strokeWidth?: number;
  corners?: 'round' | 'square';
}

export type Icon = FunctionComponent<IconProps>;

/** For the shapes behind the main ones: an arrow's shaft, the sheet under another. */
export const SECOND = { 'data-color': 'color-2' };
/** For shapes without an outline. */
export const SOLID = { fill: 'currentColor', stroke: 'none', 'data-stroke': 'none' };
/** For ends that stay blunt when the corners are square. */
export const BLUNT = { 'data-cap': 'butt', style: { strokeLinecap: 'var(--blunt, round)' } as object };

const ROUND = { strokeLinecap: 'round', strokeLinejoin: 'round' } as const;
const SQUARE = {
  strokeLinecap: 'square',
  strokeLinejoin: 'miter',
  style: { '--blunt': 'butt' } as object,
} as const;

interface DrawingProps extends IconProps {
  name: string;
  fillable?: boolean;
}

const Drawing = ({
  name,
  fillable = false,
  size = 24,
  strokeWidth = 2,
  corners = 'round',
  children,
  ...props
}: DrawingProps) => (
  // biome-ignore lint/a11y/noSvgWithoutTitle: hidden from screen readers, unless the caller names it
  <svg
    xmlns="http://www.w3.org/2000/svg"
    width={size}
    height={size}
    viewBox="0 0 24 24"
    fill="none"
    data-icon={name}
    aria-hidden={props['aria-label'] ? undefined : true}
    {...props}
  >
    <g
      fill={fillable ? undefined : 'none'}
      stroke="currentColor"
      strokeWidth={strokeWidth}
      strokeMiterlimit="10"
      {...(corners === 'round' ? ROUND : SQUARE)}
    >
      {children}
    </g>
  </svg>
);

/**
 * Makes a drawing into an icon. The drawing is lines on a field of 24 by 24, between 3 and 21 where it can
 * be, in the colour of the text around it. Only an `aria-label` makes the icon known to screen readers.
 * A `fillable` one is filled when the caller gives it a `fill`; the others stay outlines.
 */
// With this mark, a page leaves out the icons that it does not draw.
/* @__NO_SIDE_EFFECTS__ */
export function createIcon(name: string, drawing: ReactNode, options: { fillable?: boolean } = {}): Icon {
  const icon: Icon = (props) => (
    <Drawing name={name} {...options} {...props}>
      {drawing}
    </Drawing>
  );
  icon.displayName = name;
  return icon;
}

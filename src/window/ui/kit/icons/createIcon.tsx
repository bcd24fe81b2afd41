import type { LucideIcon, LucideProps } from 'lucide-react';

export interface IconProps extends Omit<LucideProps, 'ref' | 'size'> {
  /** Pixels; 24 without it. */
  size?: number;
  corners?: 'round' | 'square';
}

const SQUARE_CORNERS = { strokeLinecap: 'square', strokeLinejoin: 'miter' } as const;

/** Makes a drawing into an icon of this application. Only an `aria-label` makes it known to screen readers. */
// With this mark, a page leaves out the icons that it does not draw.
/* @__NO_SIDE_EFFECTS__ */
export function createIcon(name: string, Drawing: LucideIcon) {
  const Icon = ({ corners, ...props }: IconProps) => (
    <Drawing
      data-icon={name}
      aria-hidden={props['aria-label'] ? undefined : true}
      {...(corners === 'square' && SQUARE_CORNERS)}
      {...props}
    />
  );
  Icon.displayName = name;
  return Icon;
}

import { type ReactNode, useState } from 'react';
import './pillTooltip.css';

export type PillAlignment = 'left' | 'center' | 'right';

interface PillTooltipProps {
  children: ReactNode;
  content: string;
  emoji?: string;
  align?: PillAlignment;
  disabled?: boolean;
}

/** A bubble above the element while the pointer is over it. */
export function PillTooltip({
  children,
  content,
  emoji,
  align = 'center',
  disabled = false,
}: PillTooltipProps) {
  const [hovered, setHovered] = useState(false);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the element inside has the same text as its name
    <div className="relative" onMouseEnter={() => setHovered(true)} onMouseLeave={() => setHovered(false)}>
      {children}
      {hovered && !disabled && (
        <div role="tooltip" className="pill-tooltip" data-align={align}>
          {emoji && <span>{emoji} </span>}
          {content}
        </div>
      )}
    </div>
  );
}

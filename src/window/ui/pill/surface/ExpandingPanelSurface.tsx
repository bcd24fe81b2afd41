import { type ComponentProps, useRef } from 'react';
import { type PreferredHeightOptions, usePreferredHeight } from './usePreferredHeight.ts';
import './panelSurface.css';

interface ExpandingPanelSurfaceProps extends PreferredHeightOptions, ComponentProps<'section'> {
  /** The corner with the pill, out of which it grows. */
  anchor?: 'bottom-right' | 'bottom-left';
  /** Otherwise it is as tall as its content. */
  fillAvailableHeight?: boolean;
}

/**
 * The one panel above the pill. A child marked `data-panel-scroll-region` scrolls a text that one marked
 * `data-panel-size-source` holds unseen, so that the panel knows how tall the text wants to be.
 */
export function ExpandingPanelSurface({
  open,
  anchor = 'bottom-right',
  fillAvailableHeight = false,
  stabilizeHeight,
  preferredHeightCap,
  measurementKey,
  measurementRevision,
  onPreferredHeightChange,
  className = '',
  style,
  children,
  ...attributes
}: ExpandingPanelSurfaceProps) {
  const section = useRef<HTMLElement>(null);
  const stableHeight = usePreferredHeight(section, {
    open,
    stabilizeHeight,
    preferredHeightCap,
    measurementKey,
    measurementRevision,
    onPreferredHeightChange,
  });
  const available = 'calc(100vh - 24px)';
  const height = stableHeight === null ? undefined : `min(${stableHeight}px, ${available})`;
  return (
    <section
      {...attributes}
      ref={section}
      aria-hidden={!open || undefined}
      inert={!open}
      className={`panel-surface ${className}`}
      data-open={open || undefined}
      data-anchor={anchor}
      style={{ height: height ?? (fillAvailableHeight ? available : undefined), ...style }}
    >
      {children}
    </section>
  );
}

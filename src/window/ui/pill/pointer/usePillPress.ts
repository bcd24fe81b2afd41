import { type MouseEvent, useRef } from 'react';
import { useWindowDrag } from './useWindowDrag.ts';

/** Further than a hand trembles in a click. */
const DRAG_THRESHOLD_PX = 5;

interface PillPressOptions {
  /** A panel holds the pill: it cannot be dragged away and has no menu. */
  panelMounted: boolean;
  closeMenu(): void;
  openMenu(): void;
}

/** Tells clicks, drags and requests for the menu apart. */
export function usePillPress({ panelMounted, closeMenu, openMenu }: PillPressOptions) {
  const { isDragging, handleMouseDown, handleClick } = useWindowDrag();
  const pressedAt = useRef<{ x: number; y: number }>(null);
  const hasDragged = useRef(false);

  return {
    isDragging,
    hasDragged,
    handlers: {
      onMouseDown(event: MouseEvent) {
        hasDragged.current = false;
        if (panelMounted) return;
        closeMenu();
        // On the screen: the window goes along with the pointer
        pressedAt.current = { x: event.screenX, y: event.screenY };
        handleMouseDown(event);
      },
      onMouseMove(event: MouseEvent) {
        const start = pressedAt.current;
        if (!start) return;
        const distance = Math.hypot(event.screenX - start.x, event.screenY - start.y);
        if (distance > DRAG_THRESHOLD_PX) hasDragged.current = true;
      },
      onMouseUp() {
        pressedAt.current = null;
      },
      onContextMenu(event: MouseEvent) {
        if (panelMounted) return;
        event.preventDefault();
        if (!hasDragged.current) openMenu();
      },
      onClick: handleClick,
    },
  };
}

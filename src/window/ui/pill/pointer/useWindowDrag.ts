import { type MouseEvent as PressEvent, useEffect, useRef, useState } from 'react';
import { bridge } from '../../../bridge/index.ts';

const PRIMARY_BUTTON = 0;
/** Further than a hand trembles in a click. */
const DRAG_THRESHOLD_PX = 5;

/** The window follows the pointer while the pill is held. */
export function useWindowDrag() {
  const [isDragging, setIsDragging] = useState(false);
  const pressedAt = useRef({ x: 0, y: 0 });
  const hasDragged = useRef(false);

  // In the whole document: the pointer can leave the small pill while the window trails it
  useEffect(() => {
    if (!isDragging) return;
    const follow = ({ screenX, screenY }: MouseEvent) => {
      const { x, y } = pressedAt.current;
      if (Math.hypot(screenX - x, screenY - y) > DRAG_THRESHOLD_PX) hasDragged.current = true;
    };
    const stop = (release: MouseEvent) => {
      follow(release);
      setIsDragging(false);
      void bridge.stopWindowDrag();
    };
    document.addEventListener('mousemove', follow);
    document.addEventListener('mouseup', stop, { once: true });
    return () => {
      document.removeEventListener('mousemove', follow);
      document.removeEventListener('mouseup', stop);
    };
  }, [isDragging]);

  return {
    isDragging,
    /** Whether the last press was more than a click. */
    hasDragged,
    handlePress(event: PressEvent, draggable: boolean) {
      hasDragged.current = false;
      if (!draggable || event.button !== PRIMARY_BUTTON) return;
      event.preventDefault();
      pressedAt.current = { x: event.screenX, y: event.screenY };
      setIsDragging(true);
      void bridge.startWindowDrag();
    },
  };
}

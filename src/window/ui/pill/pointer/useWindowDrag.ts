import { type MouseEvent, useEffect, useState } from 'react';
import { bridge } from '../../../bridge/index.ts';

const PRIMARY_BUTTON = 0;

/** The window follows the pointer while the pill is held. */
export function useWindowDrag() {
  const [isDragging, setIsDragging] = useState(false);

  // The pointer can leave the small pill while the window trails it
  useEffect(() => {
    if (!isDragging) return;
    const stop = () => {
      setIsDragging(false);
      void bridge.stopWindowDrag();
    };
    document.addEventListener('mouseup', stop, { once: true });
    return () => document.removeEventListener('mouseup', stop);
  }, [isDragging]);

  return {
    isDragging,
    handleMouseDown(event: MouseEvent) {
      if (event.button !== PRIMARY_BUTTON) return;
      event.preventDefault();
      setIsDragging(true);
      void bridge.startWindowDrag();
    },
    handleClick: (event: MouseEvent) => event.preventDefault(),
  };
}

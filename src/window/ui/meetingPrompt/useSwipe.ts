/*
 * Follows one pointer from press to release and turns its sideways travel into a style and, at the
 * end, a call with the side. A single state holds the drag: pressing sets it, moving updates its
 * offset, release or cancel clears it.
 */
import { type CSSProperties, type PointerEvent, useState } from 'react';

const NOTIFICATION_SWIPE_DISMISS_PX = 80;
const NOTIFICATION_SWIPE_FADE_PX = 240;
const NOTIFICATION_SWIPE_MIN_OPACITY = 0.4;

/** Lets the pointer push a card away to either side. `style` is there while it does. */
export function useSwipe(onSwiped: (side: 'left' | 'right') => void) {
  const [drag, setDrag] = useState<{ pointerId: number; startX: number; offset: number } | null>(null);
  // Null means "not our pointer" or "no drag", which is different from an offset of 0. A second
  // finger therefore neither moves the card nor ends the drag.
  const offsetOf = ({ pointerId, clientX }: PointerEvent) =>
    drag?.pointerId === pointerId ? clientX - drag.startX : null;

  const handlers = {
    onPointerDown({ isPrimary, button, target, currentTarget, pointerId, clientX }: PointerEvent) {
      // A press that begins on a button remains a plain click.
      if (!isPrimary || button !== 0 || (target as Element).closest('button')) return;
      // With the capture, moves and the release still arrive here when the pointer has left the
      // card.
      currentTarget.setPointerCapture(pointerId);
      setDrag({ pointerId, startX: clientX, offset: 0 });
    },
    onPointerMove(event: PointerEvent) {
      const offset = offsetOf(event);
      if (drag && offset !== null) setDrag({ ...drag, offset });
    },
    onPointerUp(event: PointerEvent) {
      const offset = offsetOf(event);
      if (offset === null) return;
      setDrag(null);
      // At -80 px this reports 'left'. At 79 px nothing is reported, and the cleared drag takes
      // the offset away again.
      if (Math.abs(offset) >= NOTIFICATION_SWIPE_DISMISS_PX) onSwiped(offset < 0 ? 'left' : 'right');
    },
    onPointerCancel: (event: PointerEvent) => offsetOf(event) !== null && setDrag(null),
  };
  // The opacity falls evenly with the distance: 120 px gives 1 - 0.5 * 0.6 = 0.7, and from 240 px
  // on it stays at 0.4. A transition would make the card lag behind the pointer.
  const style: CSSProperties | undefined = drag
    ? {
        translate: `${drag.offset}px`,
        opacity: Math.max(
          NOTIFICATION_SWIPE_MIN_OPACITY,
          1 - (Math.abs(drag.offset) / NOTIFICATION_SWIPE_FADE_PX) * (1 - NOTIFICATION_SWIPE_MIN_OPACITY),
        ),
        transition: 'none',
      }
    : undefined;
  return { handlers, style };
}

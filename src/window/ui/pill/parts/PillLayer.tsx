import type { CSSProperties, ReactNode } from 'react';
import { VOICE_PILL_GROW_EASING } from '../presentation/growTiming.ts';
import { VOICE_PILL_DOCK_INSETS, type VoicePillDock } from '../presentation/pillDock.ts';
import { PILL_FADE_MS } from '../sizing/pillSizeOwner.ts';

/** Always by its left edge, so that the pill can travel from any dock to any other. */
function placeOf(dock: VoicePillDock): CSSProperties {
  const { bottom, side } = VOICE_PILL_DOCK_INSETS[dock];
  if (dock === 'center') return { bottom, left: '50%', transform: 'translateX(-50%)' };
  if (dock.endsWith('left')) return { bottom, left: side, transform: 'translateX(0)' };
  return { bottom, left: `calc(100% - ${side}px)`, transform: 'translateX(-100%)' };
}

interface PillLayerProps {
  dock: VoicePillDock;
  travelMs: number;
  /** It stays where it is, unseen and out of the pointer's way. */
  suppressed: boolean;
  children: ReactNode;
}

export function PillLayer({ dock, travelMs, suppressed, children }: PillLayerProps) {
  const travel = `${travelMs}ms ${VOICE_PILL_GROW_EASING}`;
  return (
    <div
      className="absolute"
      aria-hidden={suppressed || undefined}
      style={{
        ...placeOf(dock),
        opacity: suppressed ? 0 : 1,
        pointerEvents: suppressed ? 'none' : undefined,
        transition: `left ${travel}, bottom ${travel}, transform ${travel}, opacity ${PILL_FADE_MS}ms`,
      }}
    >
      {children}
    </div>
  );
}

/*
 * Draws the cancel button beside the pill and lets it come and go by one presence number. That
 * number sets the slot's width, the button's opacity and the shape of the fused outline, so they
 * move together. When fused, one outline goes around pill and button, and the parent is told when
 * it is active.
 */
import { type RefObject, useEffect, useLayoutEffect, useMemo, useState } from 'react';
import { VOICE_PILL_CANCEL } from '../../../../shared/windows/pillFootprint.ts';
import { CloseIcon } from '../../kit/icons/index.ts';
import { usePillFootprintTween, usePresenceProgress } from '../drawing/growth.ts';
import { buildLiquidOutlinePath, liquidBlendRadius } from '../drawing/liquidOutline.ts';
import type { VoicePillControlState } from '../drawing/VoicePillControl.tsx';
import './pillCancelControl.css';

const { size, gap } = VOICE_PILL_CANCEL;
const SKIN_LINGERS_MS = 260;

interface PillCancelControlProps {
  visible: boolean;
  /** The button grows out of the pill, with one outline around both. */
  fused: boolean;
  pill: RefObject<HTMLElement | null>;
  pillWidth: number;
  pillHeight: number;
  pillState: VoicePillControlState;
  ariaLabel: string;
  onCancel(): void;
  /** While true, the pill leaves its fill and border to the outline. */
  onFusedSkinChange(active: boolean): void;
}

/** For a moment after the outline is gone, so that the pill can take its own look back beneath it. */
function useLingering(active: boolean): boolean {
  const [lingering, setLingering] = useState(false);
  useEffect(() => {
    if (active) setLingering(true);
    else {
      // The third argument is handed to setLingering, so the timer sets false. If the outline
      // becomes active again within the 260 ms, the cleanup cancels the timer.
      const timer = setTimeout(setLingering, SKIN_LINGERS_MS, false);
      return () => clearTimeout(timer);
    }
  }, [active]);
  return lingering;
}

export function PillCancelControl(props: PillCancelControlProps) {
  const { visible, fused, pillState, onFusedSkinChange } = props;
  const presence = usePresenceProgress(visible);
  const { w, h } = usePillFootprintTween(props.pillWidth, props.pillHeight, props.pill);
  const slotWidth = presence * (gap + size);
  const skinActive = fused && presence > 0;
  const lingering = useLingering(skinActive);
  // A layout effect runs before the browser paints, so the parent can change the pill's skin in
  // the same frame as the outline.
  useLayoutEffect(() => onFusedSkinChange(skinActive), [skinActive, onFusedSkinChange]);

  const showsSkin = skinActive || (fused && lingering);
  const skin = useMemo(() => {
    if (!showsSkin) return null;
    // The centre moves with the slot: at presence 0 it is w - size / 2, inside the pill, and at 1
    // it is w + gap + size / 2, clear of it by the gap.
    const circle = { cx: w + slotWidth - size / 2, cy: h / 2, r: size / 2 };
    return buildLiquidOutlinePath({ pill: { w, h }, circle }, { k: liquidBlendRadius(presence) });
  }, [showsSkin, w, h, slotWidth, presence]);
  // The outline may outlast the button, so presence 0 alone is no reason to draw nothing.
  if (presence === 0 && !skin) return null;

  // A fused button takes presses only once the slot is at least as wide as the button. Its opacity
  // lags behind the slot: 0 up to presence 0.35, then 0.5 at 0.675.
  const enabled = visible && (!fused || slotWidth >= size);
  return (
    <div className="pill-cancel" style={{ width: slotWidth, height: size }}>
      {skin && (
        <svg
          className="pill-skin"
          data-state={pillState}
          aria-hidden="true"
          width={skin.width}
          height={skin.height}
          viewBox={`${skin.minX} ${skin.minY} ${skin.width} ${skin.height}`}
          style={{ left: skin.minX - w, top: skin.minY - (h - size) / 2 }}
        >
          <path d={skin.d} />
        </svg>
      )}
      <button
        type="button"
        aria-label={props.ariaLabel}
        aria-hidden={!enabled || undefined}
        disabled={!enabled}
        data-fused={fused || undefined}
        style={
          fused
            ? { opacity: Math.max(0, (presence - 0.35) / 0.65) }
            : { opacity: presence, transform: `scale(${presence})` }
        }
        onClick={props.onCancel}
      >
        <CloseIcon size={13} strokeWidth={2.5} />
      </button>
    </div>
  );
}

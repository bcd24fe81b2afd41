/*
 * Fits the expanding surface to the two voice modes: the assistant fills the available height,
 * while the live transcript is measured, capped and tells the height it wants. It also turns the
 * assistant's closing fade into a call of onClosingFadeComplete. An effect arms a pending report
 * when the fade begins, and the content's opacity transition or a timer, whichever comes first,
 * takes it.
 */
import {
  type CSSProperties,
  type ReactNode,
  type TransitionEvent,
  useCallback,
  useEffect,
  useRef,
} from 'react';
import type { HorizontalDirection } from '../../../../shared/windows/pillPosition.ts';
import { LIVE_TRANSCRIPT_SURFACE_LIMITS } from '../../../../shared/windows/voiceSurfaceGeometry.ts';
import {
  LIVE_TRANSCRIPT_ENTRANCE_TIMING,
  type PillSurfaceStage,
} from '../presentation/liveTranscriptEntrance.ts';
import type { PillSurfaceMode } from '../presentation/pillSurface.ts';
import { ExpandingPanelSurface } from './ExpandingPanelSurface.tsx';

/** A transition can be cut short, and then it never says that it has ended. */
const CLOSING_FADE_AT_LAST_MS = 220;

interface VoiceModePanelCoreProps {
  mode: PillSurfaceMode | null;
  open: boolean;
  closing?: boolean;
  /** How far the live transcript has unfolded. */
  stage?: PillSurfaceStage;
  horizontalDirection?: HorizontalDirection;
  label: string;
  measurementRevision?: unknown;
  /** Called once for each closing of the assistant. */
  onClosingFadeComplete?(): void;
  onPreferredHeightChange?(height: number, revision: unknown): unknown;
  children: ReactNode;
}

/** Holds the assistant or the live transcript above the pill. */
export function VoiceModePanelCore({
  mode,
  open,
  closing = false,
  stage = 'content',
  horizontalDirection = 'right',
  label,
  measurementRevision,
  onClosingFadeComplete,
  onPreferredHeightChange,
  children,
}: VoiceModePanelCoreProps) {
  const isTranscript = mode === 'live-transcript';
  const fadesOut = closing && mode === 'assistant';
  // The report still owed for the current closing; null when none is due or it has been made.
  const pendingFade = useRef<(() => void) | null>(null);

  const endFade = useCallback(() => {
    const report = pendingFade.current;
    // Emptied before the call, so that the later of transition and timer finds nothing to report.
    pendingFade.current = null;
    report?.();
  }, []);
  useEffect(() => {
    // When a closing is called off this drops its report, so a late transition end stays silent.
    pendingFade.current = (fadesOut && onClosingFadeComplete) || null;
    if (!fadesOut) return;
    // The callback must keep its identity during a fade: a new one arms the report again and
    // restarts the 220 ms.
    const timer = setTimeout(endFade, CLOSING_FADE_AT_LAST_MS);
    return () => clearTimeout(timer);
  }, [fadesOut, onClosingFadeComplete, endFade]);

  const { encapsulateMs, horizontalMs } = LIVE_TRANSCRIPT_ENTRANCE_TIMING;
  return (
    <ExpandingPanelSurface
      aria-label={label}
      open={open && mode !== null}
      anchor={`bottom-${horizontalDirection}`}
      data-mode={mode ?? undefined}
      data-stage={isTranscript ? stage : 'content'}
      data-closing={fadesOut || undefined}
      style={
        { '--stage-ms': `${stage === 'encapsulated' ? encapsulateMs : horizontalMs}ms` } as CSSProperties
      }
      measurementKey={mode}
      fillAvailableHeight={!isTranscript}
      {...(isTranscript && {
        stabilizeHeight: open,
        preferredHeightCap: LIVE_TRANSCRIPT_SURFACE_LIMITS.maxHeight,
        measurementRevision,
        onPreferredHeightChange,
      })}
      onTransitionEnd={({ propertyName, target, currentTarget }: TransitionEvent<HTMLElement>) => {
        // Transition ends bubble, so fades of the surface itself and of elements deeper in the
        // content arrive here too. Only a direct child's counts.
        const isContent = (target as HTMLElement).parentElement === currentTarget;
        if (propertyName === 'opacity' && isContent) endFade();
      }}
    >
      {children}
    </ExpandingPanelSurface>
  );
}

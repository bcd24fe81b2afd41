import type { HorizontalDirection, PillStartPosition } from '../../../../shared/windows/pillPosition.ts';
import {
  LIVE_TRANSCRIPT_ENTRANCE_TIMING,
  type LiveTranscriptEntrancePhase,
} from './liveTranscriptEntrance.ts';

/** Where the pill sits in its window. */
export type VoicePillDock =
  | PillStartPosition
  | `assistant-bottom-${HorizontalDirection}`
  | `live-transcript-encapsulated-bottom-${HorizontalDirection}`
  | 'live-transcript-bottom-left';

/** Pixels from the window's bottom edge and from the side that the dock is named after. */
export const VOICE_PILL_DOCK_INSETS: Readonly<Record<VoicePillDock, { bottom: number; side: number }>> = {
  'bottom-right': { bottom: 12, side: 12 },
  'bottom-left': { bottom: 12, side: 12 },
  center: { bottom: 12, side: 0 },
  'assistant-bottom-right': { bottom: 28, side: 28 },
  'assistant-bottom-left': { bottom: 28, side: 28 },
  'live-transcript-bottom-left': { bottom: 26, side: 28 },
  'live-transcript-encapsulated-bottom-right': { bottom: 26, side: 28 },
  'live-transcript-encapsulated-bottom-left': { bottom: 26, side: 28 },
};

/** The side towards which a pill unfolds, as long as the service has not named one. */
export const resolveVoiceHorizontalDirection = (position: PillStartPosition): HorizontalDirection =>
  position === 'bottom-left' ? 'left' : 'right';

export function resolveVoicePillDock(facts: {
  liveTranscriptOpen: boolean;
  liveTranscriptEntrancePhase: LiveTranscriptEntrancePhase;
  assistantOpen: boolean;
  panelStartPosition: PillStartPosition;
  horizontalDirection?: HorizontalDirection;
}): VoicePillDock {
  const { panelStartPosition } = facts;
  const direction = facts.horizontalDirection ?? resolveVoiceHorizontalDirection(panelStartPosition);
  if (facts.liveTranscriptOpen) {
    // The growing footer takes the pill along to the left, whichever side it began on
    return facts.liveTranscriptEntrancePhase === 'encapsulate'
      ? `live-transcript-encapsulated-bottom-${direction}`
      : 'live-transcript-bottom-left';
  }
  if (facts.assistantOpen) return `assistant-bottom-${direction}`;
  return panelStartPosition === 'center' ? 'center' : `bottom-${direction}`;
}

/** The pill keeps step with the edge of the live transcript. */
export const resolveVoicePillTravelMs = (phase: LiveTranscriptEntrancePhase): number =>
  LIVE_TRANSCRIPT_ENTRANCE_TIMING[phase === 'encapsulate' ? 'encapsulateMs' : 'horizontalMs'];

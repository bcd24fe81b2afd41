/** The live transcript grows around the pill, then along the bottom, then upwards. */
export type LiveTranscriptEntrancePhase =
  'idle' | 'encapsulate' | 'horizontal' | 'controls' | 'prepare' | 'panel' | 'content';

/** How much of the surface above the pill shows. */
export type PillSurfaceStage = 'encapsulated' | 'footer' | 'content';

/**
 * The pill's own travel in its dock also reads `encapsulateMs` and `horizontalMs`, so changing
 * either moves the pill along with the surface.
 */
export const LIVE_TRANSCRIPT_ENTRANCE_TIMING = {
  encapsulateMs: 180,
  encapsulateHoldMs: 140,
  horizontalMs: 320,
  controlsDelayMs: 70,
  controlsRevealMs: 200,
  contentDelayMs: 110,
  measurementSettleMs: 220,
  panelExpansionMs: 320,
  contentRevealDelayMs: 80,
  contentSettleMs: 280,
} as const;

/** Milliseconds from the moment the surface opens. */
export function getLiveTranscriptEntranceTimeline(
  timing: {
    readonly [Beat in keyof typeof LIVE_TRANSCRIPT_ENTRANCE_TIMING]: number;
  } = LIVE_TRANSCRIPT_ENTRANCE_TIMING,
) {
  // Each moment builds on the one before, so a longer early step delays everything after it. The
  // default timing gives 320, 710, 1020, 1240, 1640 and 1920 ms.
  const horizontalAtMs = timing.encapsulateMs + timing.encapsulateHoldMs;
  const controlsAtMs = horizontalAtMs + timing.horizontalMs + timing.controlsDelayMs;
  const prepareAtMs = controlsAtMs + timing.controlsRevealMs + timing.contentDelayMs;
  const panelAtMs = prepareAtMs + timing.measurementSettleMs;
  const contentAtMs = panelAtMs + timing.panelExpansionMs + timing.contentRevealDelayMs;
  // No phase belongs to this moment: the last one, 'content', has by then had its time to settle.
  const streamAtMs = contentAtMs + timing.contentSettleMs;
  return { horizontalAtMs, controlsAtMs, prepareAtMs, panelAtMs, contentAtMs, streamAtMs };
}

interface LiveTranscriptEntrancePresentation {
  coreStage: PillSurfaceStage;
  controlsVisible: boolean;
  contentVisible: boolean;
}

const encapsulated = { coreStage: 'encapsulated', controlsVisible: false, contentVisible: false } as const;
const footerWithControls = { coreStage: 'footer', controlsVisible: true, contentVisible: false } as const;

/**
 * The record type demands an entry for each phase, so a new phase does not compile until its look
 * is given here. 'prepare' looks just like 'controls'; it only marks the 220 ms kept for measuring
 * before the panel grows. The content stage begins with 'panel', one phase before the content
 * itself becomes visible.
 */
const PRESENTATIONS: Readonly<Record<LiveTranscriptEntrancePhase, LiveTranscriptEntrancePresentation>> = {
  idle: encapsulated,
  encapsulate: encapsulated,
  horizontal: { coreStage: 'footer', controlsVisible: false, contentVisible: false },
  controls: footerWithControls,
  prepare: footerWithControls,
  panel: { coreStage: 'content', controlsVisible: true, contentVisible: false },
  content: { coreStage: 'content', controlsVisible: true, contentVisible: true },
};

export const resolveLiveTranscriptEntrancePresentation = (
  phase: LiveTranscriptEntrancePhase,
): LiveTranscriptEntrancePresentation => PRESENTATIONS[phase];

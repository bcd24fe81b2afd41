import { VOICE_PILL_GROW_MS } from './growTiming.ts';

/** How the pill turns from a circle into a capsule with a waveform. Only the look waits; the recording runs already. */
export type ListeningEntrancePhase = 'idle' | 'thinking' | 'expanding' | 'settled' | 'waveform';

export const LISTENING_ENTRANCE_TIMING = {
  thinkingMs: 260,
  /** The assistant's footer first hands its place back to the pill. */
  assistantFooterThinkingMs: 420,
  expansionMs: VOICE_PILL_GROW_MS,
  /** Long enough that the waveform does not seem to be part of the growing. */
  waveformDelayMs: 100,
} as const;

interface ListeningEntranceOptions {
  afterAssistantFooterHandoff?: boolean;
  timing?: { readonly [Beat in keyof typeof LISTENING_ENTRANCE_TIMING]: number };
}

/** Milliseconds from the start of the recording. */
export function getListeningEntranceTimeline({
  afterAssistantFooterHandoff = false,
  timing = LISTENING_ENTRANCE_TIMING,
}: ListeningEntranceOptions = {}) {
  const expandAtMs = afterAssistantFooterHandoff ? timing.assistantFooterThinkingMs : timing.thinkingMs;
  const settleAtMs = expandAtMs + timing.expansionMs;
  return { expandAtMs, settleAtMs, waveformAtMs: settleAtMs + timing.waveformDelayMs };
}

interface ListeningEntrancePresentation {
  activeState: 'recording' | null;
  collapseToLogo: boolean;
  compactPill: boolean;
  waveformVisible: boolean;
}

export function resolveListeningEntrancePresentation(facts: {
  isRecording: boolean;
  phase: ListeningEntrancePhase;
}): ListeningEntrancePresentation {
  if (!facts.isRecording) {
    return { activeState: null, collapseToLogo: false, compactPill: false, waveformVisible: true };
  }
  // "idle" is the first frame of a recording, before its timers run
  const collapseToLogo = facts.phase === 'idle' || facts.phase === 'thinking';
  return {
    activeState: 'recording',
    collapseToLogo,
    compactPill: !collapseToLogo,
    waveformVisible: facts.phase === 'waveform',
  };
}

export type PillSurfaceMode = 'assistant' | 'live-transcript';

/** Which panel the one surface above the pill shows. One that opens wins over one that only plays its exit. */
export function resolveVoicePanelCorePresentation(facts: {
  assistantOpen: boolean;
  assistantMounted: boolean;
  liveTranscriptOpen: boolean;
  liveTranscriptMounted: boolean;
}): { mode: PillSurfaceMode | null; open: boolean } {
  if (facts.assistantOpen) return { mode: 'assistant', open: true };
  if (facts.liveTranscriptOpen) return { mode: 'live-transcript', open: true };
  if (facts.assistantMounted) return { mode: 'assistant', open: false };
  return { mode: facts.liveTranscriptMounted ? 'live-transcript' : null, open: false };
}

// How the pill's page tells the service about its dictation, and what the service concludes from it.

export const DICTATION_LIFECYCLE = [
  'idle',
  /** A start was accepted and the microphone is being made ready. */
  'preparing',
  'recording',
  /** The recording stopped; transcription, clean-up and paste are running. */
  'processing',
] as const;
export type DictationLifecycle = (typeof DICTATION_LIFECYCLE)[number];

/** What a recording is for. */
export const DICTATION_INPUT_KIND = ['dictation', 'assistant', 'translation'] as const;
export type DictationInputKind = (typeof DICTATION_INPUT_KIND)[number];

/** Anything that is no lifecycle leaves nothing running. */
export const normalizeDictationLifecycle = (state: unknown): DictationLifecycle =>
  DICTATION_LIFECYCLE.find((known) => known === state) ?? 'idle';

export const isDictationRecording = (state: unknown): boolean => state === 'recording';

export const normalizeDictationInputKind = (kind: unknown): DictationInputKind =>
  DICTATION_INPUT_KIND.find((known) => known === kind) ?? 'dictation';

/** A command to the assistant stays one, whatever an earlier dictation was. */
export const resolveLifecycleInputKind = (
  voiceAgentRequested: boolean,
  translationRequested: boolean,
): DictationInputKind => {
  if (voiceAgentRequested) return 'assistant';
  return translationRequested ? 'translation' : 'dictation';
};

/** The agent pill shows plain dictations only: it must not stop a recording that belongs to somebody else. */
export function resolveAgentDictationPillState(
  state: unknown,
  inputKind: unknown,
): { lifecycle: DictationLifecycle; interactive: boolean } {
  const lifecycle = normalizeDictationLifecycle(state);
  const interactive = lifecycle === 'idle' || normalizeDictationInputKind(inputKind) === 'dictation';
  return { lifecycle: interactive ? lifecycle : 'idle', interactive };
}

/** The assistant's open panel shows commands, and the agent pill plain dictations. Nothing would show a translation. */
export const shouldBlockDictationWhilePanelOpen = (
  assistantPanelOpen: boolean,
  inputKind: DictationInputKind,
): boolean => assistantPanelOpen && inputKind === 'translation';

// How the pill's page tells the service about its dictation, and what the service concludes from it.

export const DICTATION_LIFECYCLE = {
  IDLE: 'idle',
  /** A start was accepted and the microphone is being made ready. */
  PREPARING: 'preparing',
  RECORDING: 'recording',
  /** The recording stopped; transcription, clean-up and paste are running. */
  PROCESSING: 'processing',
} as const;
export type DictationLifecycle = (typeof DICTATION_LIFECYCLE)[keyof typeof DICTATION_LIFECYCLE];

/** What a recording is for. */
export const DICTATION_INPUT_KIND = {
  DICTATION: 'dictation',
  ASSISTANT: 'assistant',
  TRANSLATION: 'translation',
} as const;
export type DictationInputKind = (typeof DICTATION_INPUT_KIND)[keyof typeof DICTATION_INPUT_KIND];

const lifecycles: ReadonlySet<unknown> = new Set(Object.values(DICTATION_LIFECYCLE));
const inputKinds: ReadonlySet<unknown> = new Set(Object.values(DICTATION_INPUT_KIND));

export function normalizeDictationLifecycle(state: unknown): DictationLifecycle {
  return lifecycles.has(state) ? (state as DictationLifecycle) : 'idle';
}

export function normalizeDictationInputKind(kind: unknown): DictationInputKind {
  return inputKinds.has(kind) ? (kind as DictationInputKind) : 'dictation';
}

export function shouldIgnoreDictationHotkey(state: unknown): boolean {
  return normalizeDictationLifecycle(state) === 'processing';
}

export function isDictationRecording(state: unknown): boolean {
  return normalizeDictationLifecycle(state) === 'recording';
}

/** The agent pill shows plain dictations only: it must not stop a recording that belongs to somebody else. */
export function resolveAgentDictationPillState(
  state: unknown,
  inputKind: unknown,
): { lifecycle: DictationLifecycle; interactive: boolean } {
  const lifecycle = normalizeDictationLifecycle(state);
  const interactive = lifecycle === 'idle' || normalizeDictationInputKind(inputKind) === 'dictation';
  return { lifecycle: interactive ? lifecycle : 'idle', interactive };
}

export interface PanelGateFacts {
  assistantPanelOpen: boolean;
  /** The assistant thinks toward a panel that is not open yet. */
  assistantPanelBusy?: boolean;
  inputKind?: DictationInputKind;
  /** The agent pill can show a recording while the panel holds the pill's window. */
  companionAvailable?: boolean;
}

/** A recording that no surface could show is refused. */
export function shouldBlockDictationWhilePanelOpen({
  assistantPanelOpen,
  assistantPanelBusy = false,
  inputKind = 'dictation',
  companionAvailable = true,
}: PanelGateFacts): boolean {
  if (inputKind === 'dictation') return assistantPanelOpen ? !companionAvailable : assistantPanelBusy;
  return assistantPanelBusy || (assistantPanelOpen && inputKind !== 'assistant');
}

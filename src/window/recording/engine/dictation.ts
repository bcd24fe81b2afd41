import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { ScreenContextImage } from '../../../shared/bridge/systemAccess.ts';
import type { SelectionCapture } from '../../../shared/bridge/textInsertion.ts';
import type { Logger } from '../../../shared/logger.ts';
import { normalizeAgentSelectionContext } from '../../../shared/reasoning/agentSelectionContext.ts';
import type { HowHeard } from '../../../shared/speech/howHeard.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import type { AgentSelectionContext, ResultDirectives, RouteKind } from '../types.ts';

/** Protects the delivery from a screenshot that never comes; one normally takes well under a second. */
const SCREEN_CONTEXT_TIMEOUT_MS = 3000;

/** Which of the keys was pressed; without either it is a plain dictation. */
export interface DictationKind {
  voiceAgentRequested?: boolean;
  translationRequested?: boolean;
  /** Its sound comes from the history. Nobody gives his order a second time, so it is only written. */
  isHeardAgain?: boolean;
}

export interface DictationNeeds {
  bridge: Pick<RecordingBridge, 'captureScreenContext' | 'captureSelectedText'>;
  getSettings: () => Pick<RecordingSettings, 'autoPasteEnabled'>;
  logger: Logger;
}

/**
 * One dictation, from its press to its text: what was asked for, what was captured for it at the press, and whether it
 * is still wanted. The next one may be spoken while this one is worked on, so two share nothing.
 */
export class Dictation {
  readonly voiceAgentRequested: boolean;
  readonly translationRequested: boolean;
  readonly isHeardAgain: boolean;
  translationApplied = false;
  readonly begunAt = performance.now();
  /** Its key was let go before anybody could have said a word. */
  wasTapped = false;
  /** It was ended while its keys were still held, so pressing others would go wrong. */
  wasForceStopped = false;
  /** It was recorded to its end: without its text something is missing. */
  wasSpoken = false;
  /** What a live connection has heard of it so far. */
  liveText = '';
  /** How its text was heard. Null before that, and where the engine tells nothing of it. */
  heard: HowHeard | null = null;
  /** What was decided for it, and by which rule. It becomes one line in the log, which never holds what was said. */
  readonly decisions: Record<string, unknown> = {};
  /** Once its hearing or its paste has failed: does that again, so that nobody need say it twice. */
  tryAgain: (() => void) | null = null;
  readonly #needs: DictationNeeds;
  readonly #cancellation = new AbortController();
  #assistantSelectionContext: AgentSelectionContext | null = null;
  #screenContextPromise: Promise<ScreenContextImage | null> | null = null;
  #selectionCapturePromise: Promise<SelectionCapture> | null = null;
  #directives: ResultDirectives = {};

  constructor(kind: DictationKind, needs: DictationNeeds) {
    this.voiceAgentRequested = kind.voiceAgentRequested === true;
    this.translationRequested = kind.translationRequested === true;
    this.isHeardAgain = kind.isHeardAgain === true;
    this.#needs = needs;
  }

  /** How it was heard and what was decided, for the log. */
  get account(): Record<string, unknown> {
    if (!this.heard) return this.decisions;
    const { words, language, knowsAssistant, decidedBy } = this.heard;
    const leastSure = words.length > 0 ? Math.min(...words.map(([, sureness]) => sureness)) : undefined;
    return { words: words.length, leastSure, language, knowsAssistant, decidedBy, ...this.decisions };
  }

  get routeKind(): RouteKind {
    return this.translationRequested ? 'translation' : null;
  }

  /** Fires when the user wants no text of it any more. */
  get signal(): AbortSignal {
    return this.#cancellation.signal;
  }

  get isCancelled(): boolean {
    return this.signal.aborted;
  }

  cancel(): void {
    this.#cancellation.abort();
  }

  /** Text selected in the assistant panel is context for the command, not a target to edit. */
  setAssistantSelectionContext(context: Partial<AgentSelectionContext> | null): void {
    this.#assistantSelectionContext = normalizeAgentSelectionContext(context);
    if (this.#assistantSelectionContext) this.#selectionCapturePromise = null;
  }

  consumeAssistantSelectionContext(): AgentSelectionContext | null {
    const context = this.#assistantSelectionContext;
    this.#assistantSelectionContext = null;
    return context;
  }

  beginScreenContextCapture(): void {
    this.#screenContextPromise = this.#needs.bridge.captureScreenContext().catch(() => null);
  }

  async consumeScreenContext(): Promise<ScreenContextImage | null> {
    const capture = this.#screenContextPromise;
    this.#screenContextPromise = null;
    if (!capture) return null;
    const context = await answerWithin(capture, SCREEN_CONTEXT_TIMEOUT_MS, null);
    if (!context) this.#needs.logger.debug('SCREEN_CONTEXT_UNAVAILABLE', {}, 'reasoning');
    return context;
  }

  beginSelectionCapture(): void {
    this.#selectionCapturePromise = this.#captureSelection();
    // Whoever consumes it still gets the failure; until then nobody is there to handle it.
    this.#selectionCapturePromise.catch(() => undefined);
  }

  consumeSelectionCapture(): Promise<SelectionCapture> {
    const capture = this.#selectionCapturePromise ?? this.#captureSelection();
    this.#selectionCapturePromise = null;
    return capture;
  }

  /** Keeps what the text step has found out for the result that follows it. */
  bank(directives: ResultDirectives): void {
    Object.assign(this.#directives, directives);
  }

  takePendingResultExtras(): ResultDirectives {
    const directives = this.#directives;
    this.#directives = {};
    return directives;
  }

  #captureSelection(): Promise<SelectionCapture> {
    const probeEditable = this.#needs.getSettings().autoPasteEnabled;
    return this.#needs.bridge.captureSelectedText({ probeEditable });
  }
}

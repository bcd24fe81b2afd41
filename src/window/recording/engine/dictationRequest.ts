import { answerWithin } from '../../../shared/async/answerWithin.ts';
import type { ScreenContextImage } from '../../../shared/bridge/systemAccess.ts';
import type { SelectionCapture } from '../../../shared/bridge/textInsertion.ts';
import type { Logger } from '../../../shared/logger.ts';
import { normalizeAgentSelectionContext } from '../../../shared/reasoning/agentSelectionContext.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import type { AgentSelectionContext, ResultDirectives } from '../types.ts';

/** Protects the delivery from a screenshot that never comes; one normally takes well under a second. */
const SCREEN_CONTEXT_TIMEOUT_MS = 3000;

interface DictationRequestNeeds {
  bridge: Pick<RecordingBridge, 'captureScreenContext' | 'captureSelectedText'>;
  getSettings: () => Pick<RecordingSettings, 'autoPasteEnabled'>;
  logger: Logger;
}

/** What kind of dictation was asked for, and what was captured for it when the key was pressed. */
export class DictationRequest {
  translationApplied = false;
  readonly #needs: DictationRequestNeeds;
  #voiceAgentRequested = false;
  #translationRequested = false;
  #assistantSelectionContext: AgentSelectionContext | null = null;
  #screenContextPromise: Promise<ScreenContextImage | null> | null = null;
  #selectionCapturePromise: Promise<SelectionCapture> | null = null;
  #directives: ResultDirectives = {};

  constructor(needs: DictationRequestNeeds) {
    this.#needs = needs;
  }

  get voiceAgentRequested(): boolean {
    return this.#voiceAgentRequested;
  }

  get translationRequested(): boolean {
    return this.#translationRequested;
  }

  /** Also forgets every capture, so that no recording sees what an earlier one left behind. */
  setVoiceAgentRequested(requested: boolean): void {
    this.#voiceAgentRequested = requested;
    this.forgetCaptures();
  }

  setTranslationRequested(requested: boolean): void {
    this.#translationRequested = requested;
    this.translationApplied = false;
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

  /** Keeps what the text step has found out for the one result that follows it. */
  bank(directives: ResultDirectives): void {
    Object.assign(this.#directives, directives);
  }

  takePendingResultExtras(): ResultDirectives {
    const directives = this.#directives;
    this.#directives = {};
    return directives;
  }

  forgetCaptures(): void {
    this.#directives = {};
    this.#assistantSelectionContext = null;
    this.#screenContextPromise = null;
    this.#selectionCapturePromise = null;
  }

  #captureSelection(): Promise<SelectionCapture> {
    const probeEditable = this.#needs.getSettings().autoPasteEnabled;
    return this.#needs.bridge.captureSelectedText({ probeEditable });
  }
}

import { delay } from '../../../../shared/async/delay.ts';
import { NewestRequest } from '../../../../shared/async/newestRequest.ts';
import type { Bridge } from '../../../../shared/bridge/index.ts';
import { LIVE_TRANSCRIPT_SURFACE_LIMITS } from '../../../../shared/windows/voiceSurfaceGeometry.ts';
import { waitForVisualFrames } from '../../../waitForVisualFrames.ts';
import {
  getLiveTranscriptEntranceTimeline,
  type LiveTranscriptEntrancePhase,
} from '../presentation/liveTranscriptEntrance.ts';
import { TranscriptFlow, type TranscriptFlowNeeds, type TranscriptTexts } from './transcriptFlow.ts';

const CLOSE_UNMOUNT_MS = 320;
const FINAL_HIDE_MS = 4000;

export interface LiveTranscriptState extends TranscriptTexts {
  /** It has asked for its window, and nobody else may size that. */
  claimsWindow: boolean;
  open: boolean;
  /** On screen, if only to play its exit. */
  mounted: boolean;
  phase: 'listening' | 'live' | 'cleanup' | 'final';
  entrancePhase: LiveTranscriptEntrancePhase;
  /** The user closed it while its dictation went on. */
  manuallyCollapsed: boolean;
}

export interface DictationActivity {
  isRecording: boolean;
  isProcessing: boolean;
  isAssistantVoice: boolean;
}

export interface LiveTranscriptCardNeeds extends Pick<TranscriptFlowNeeds, 'resizeToContent'> {
  /** The assistant always wins the surface. */
  isAssistantOpen(): boolean;
  show(state: LiveTranscriptState): void;
}

type PreviewPushes = Pick<Bridge, `onPreview${'Text' | 'Append' | 'Hold' | 'Result' | 'Hide'}`>;

export const NO_TRANSCRIPT: LiveTranscriptState = {
  claimsWindow: false,
  open: false,
  mounted: false,
  text: '',
  measurementText: '',
  phase: 'listening',
  entrancePhase: 'idle',
  manuallyCollapsed: false,
};

/** The card above a pill that shows a dictation's words as they are heard. */
export class LiveTranscriptCard {
  readonly #needs: LiveTranscriptCardNeeds;
  readonly #flow: TranscriptFlow;
  /** Each opening and each closing ends the one before. */
  readonly #moves = new NewestRequest();
  #state = NO_TRANSCRIPT;
  #dictation: 'recording' | 'processing' | null = null;
  /** Words that still arrive open nothing, until the next recording. */
  #isSuppressed = false;
  #isHeld = false;
  #finalHide: ReturnType<typeof setTimeout> | undefined;

  constructor(needs: LiveTranscriptCardNeeds) {
    this.#needs = needs;
    this.#flow = new TranscriptFlow({ ...needs, show: (change) => this.#set(change) });
  }

  /** Answers how to stop. */
  listen(pushes: PreviewPushes): () => void {
    const stops = [
      pushes.onPreviewText((text) => this.#hear(text?.trim() ?? '')),
      pushes.onPreviewAppend((chunk) => {
        if (chunk?.trim()) this.#hear(`${this.#flow.source} ${chunk.trim()}`.trim());
      }),
      pushes.onPreviewHold(({ showCleanup }) => {
        this.#set({ phase: showCleanup ? 'cleanup' : 'final' });
        void this.#open();
      }),
      pushes.onPreviewResult(({ text }) => (text?.trim() ? this.#finish(text.trim()) : this.close())),
      pushes.onPreviewHide(this.close),
    ];
    return () => {
      for (const stop of stops) stop();
      this.#stop();
    };
  }

  follow({ isRecording, isProcessing, isAssistantVoice }: DictationActivity): void {
    const before = this.#dictation;
    this.#dictation = isAssistantVoice
      ? null
      : (isRecording && 'recording') || (isProcessing && 'processing') || null;
    if (this.#dictation === 'recording' && before !== 'recording') this.#beginAnew();
    if (isRecording && isAssistantVoice) this.close();
    if (!this.#dictation && this.#state.manuallyCollapsed) this.#set({ manuallyCollapsed: false });
  }

  readonly requestHeight = (height: number, revision?: unknown) => this.#flow.requestHeight(height, revision);

  /** Its dictation is over. */
  readonly close = (): void => {
    if (this.#state.claimsWindow || this.#state.mounted) void this.#leave({ manuallyCollapsed: false }, true);
    else this.#forget();
  };

  /** The user puts it away, and may bring it back while the dictation lasts. */
  readonly collapse = (): void => {
    this.#isSuppressed = true;
    void this.#leave({ manuallyCollapsed: this.#dictation !== null }, false);
  };

  readonly reopen = (): void => {
    this.#isSuppressed = false;
    void this.#open();
  };

  /** The final text stays while the pointer rests on it. */
  readonly holdFinal = (isHeld: boolean): void => {
    this.#isHeld = isHeld;
    if (this.#state.phase === 'final' && this.#state.open) this.#hideLater();
  };

  readonly showFinalText = (text: string): void => {
    if (!text.trim()) return;
    this.#isSuppressed = false;
    this.#finish(text.trim());
  };

  /** An error card takes its place at once. */
  readonly dismissForError = (): void => {
    this.#isSuppressed = true;
    this.#stop();
    this.#flow.clear();
    this.#set(NO_TRANSCRIPT);
  };

  #hear(text: string): void {
    clearTimeout(this.#finalHide);
    this.#flow.update(text);
    this.#set({ phase: text ? 'live' : 'listening' });
    void this.#open();
  }

  #finish(text: string): void {
    this.#flow.update(text, { immediate: true });
    this.#set({ phase: 'final' });
    void this.#open();
    this.#hideLater();
  }

  #hideLater(): void {
    clearTimeout(this.#finalHide);
    if (!this.#isHeld) this.#finalHide = setTimeout(this.close, FINAL_HIDE_MS);
  }

  /** A card that is still open serves the next dictation without a second entrance. */
  #beginAnew(): void {
    clearTimeout(this.#finalHide);
    this.#isHeld = false;
    this.#isSuppressed = false;
    this.#forget();
  }

  #forget(): void {
    this.#flow.clear();
    this.#set({ phase: 'listening', manuallyCollapsed: false });
  }

  async #open(): Promise<void> {
    if (this.#isSuppressed || this.#state.claimsWindow || this.#needs.isAssistantOpen()) return;
    const goesOn = this.#moves.begin();
    this.#set({ claimsWindow: true });
    const hasRoom = await this.requestHeight(LIVE_TRANSCRIPT_SURFACE_LIMITS.minHeight).catch(() => null);
    if (!goesOn()) return;
    if (!hasRoom || this.#needs.isAssistantOpen()) return this.#set({ claimsWindow: false, mounted: false });
    this.#set({ mounted: true, manuallyCollapsed: false, text: '', entrancePhase: 'encapsulate' });
    for (const [wait, step] of this.#entrance()) {
      await wait();
      if (!goesOn()) return;
      step();
    }
  }

  #entrance(): Array<[wait: () => Promise<unknown>, step: () => void]> {
    const at = getLiveTranscriptEntranceTimeline();
    const enter = (entrancePhase: LiveTranscriptEntrancePhase) => () => this.#set({ entrancePhase });
    const prepare = () => {
      this.#flow.prepare();
      this.#set({ entrancePhase: 'prepare' });
    };
    return [
      [() => waitForVisualFrames(1), () => this.#set({ open: true })],
      [() => delay(at.horizontalAtMs), enter('horizontal')],
      [() => delay(at.controlsAtMs - at.horizontalAtMs), enter('controls')],
      [() => delay(at.prepareAtMs - at.controlsAtMs), prepare],
      [() => delay(at.panelAtMs - at.prepareAtMs).then(() => this.#flow.resized), enter('panel')],
      [() => delay(at.contentAtMs - at.panelAtMs), enter('content')],
      [() => delay(at.streamAtMs - at.contentAtMs), () => this.#flow.start()],
    ];
  }

  async #leave(change: Partial<LiveTranscriptState>, forgets: boolean): Promise<void> {
    this.#stop();
    const goesOn = this.#moves.join();
    // At once: a chunk of the next dictation may come before the card has gone
    if (forgets) this.#flow.update('');
    this.#set({ ...change, claimsWindow: false, open: false, entrancePhase: 'idle' });
    await delay(CLOSE_UNMOUNT_MS);
    if (!goesOn()) return;
    this.#set({ mounted: false });
    if (forgets) this.#forget();
  }

  #stop(): void {
    clearTimeout(this.#finalHide);
    this.#isHeld = false;
    this.#moves.begin();
    this.#flow.pause();
  }

  /** Words come many times a second, and most of them change nothing here. */
  #set(change: Partial<LiveTranscriptState>): void {
    const fields = Object.keys(change) as Array<keyof LiveTranscriptState>;
    if (fields.every((field) => change[field] === this.#state[field])) return;
    this.#state = { ...this.#state, ...change };
    this.#needs.show(this.#state);
  }
}

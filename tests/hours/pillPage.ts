import { silentLogger } from '../../src/shared/logger.ts';
import { bridge } from '../../src/window/bridge/index.ts';
import { createRecordingEngine } from '../../src/window/recording/session/createRecordingEngine.ts';
import {
  atRest,
  DictationSession,
  type DictationState,
} from '../../src/window/recording/session/dictationSession.ts';
import { getSettings, i18n } from '../../src/window/settings/index.ts';
import type { ToastOptions } from '../../src/window/ui/kit/toasts/index.ts';
import { ToastStore } from '../../src/window/ui/kit/toasts/toastStore.ts';
import type { Hour } from './hour.ts';
import type { Microphone } from './microphone.ts';

/** Until React has drawn a change. */
const DRAWN_MS = 8;

/** A notice that some texts did not arrive. */
export interface MissingCard {
  dictations: readonly number[];
  seenMs: number;
  retry(): void;
  isStanding(): boolean;
}

interface PillPageNeeds {
  hour: Hour;
  microphone: Microphone;
  onMissing(card: MissingCard): void;
}

/** The pill's session, and what its page does around it. */
export class PillPage {
  state: DictationState = atRest;
  /** The offer to take the last Escape back. */
  undo: (() => void) | null = null;
  readonly session: DictationSession;
  readonly #needs: PillPageNeeds;
  readonly #toasts = new ToastStore();
  #takesEscape = false;

  constructor(needs: PillPageNeeds) {
    this.#needs = needs;
    this.#toasts.subscribe(() => this.#later(() => this.#makeWay()));
    this.session = new DictationSession({
      engine: createRecordingEngine(needs.microphone.platform),
      bridge,
      show: (state) => this.#show(state),
      getSettings,
      getOptions: () => ({
        toast: (toast) => this.#tell(toast),
        offerUndo: (_title, undo) => {
          this.undo = undo;
        },
        dismissDictationError: () => this.#toasts.dismissByPresentation('dictation-error'),
      }),
      cues: { playStartCue: () => undefined, playStopCue: () => undefined },
      translate: i18n.t,
      logger: silentLogger,
    });
  }

  get isBusy(): boolean {
    return this.state.isRecording || this.state.isPreparing || this.state.isProcessing;
  }

  get #isSpokenTo(): boolean {
    return this.state.isRecording || this.state.isPreparing;
  }

  /** Escape was pressed in whatever program. */
  obeyEscape(): void {
    if (this.#isSpokenTo) this.session.cancelRecording();
    else this.session.cancelProcessing('last');
  }

  #later(act: () => void): void {
    setTimeout(act, DRAWN_MS);
  }

  #show(state: DictationState): void {
    const hasBegun = state.isRecording && !this.state.isRecording;
    this.state = state;
    this.#later(() => this.#makeWay());
    if (hasBegun) this.#later(this.#toasts.dismissOutdated);
    if (this.#isSpokenTo === this.#takesEscape) return;
    this.#takesEscape = this.#isSpokenTo;
    const take = this.#takesEscape ? bridge.registerCancelHotkey : bridge.unregisterCancelHotkey;
    this.#later(() => void take('Escape'));
  }

  #makeWay(): void {
    if (this.state.isRecording) this.#toasts.dismissByPresentation('dictation-error');
  }

  #tell(options: ToastOptions): void {
    const { hour, onMissing } = this.#needs;
    const { title = '', actions } = options;
    hour.tell(`reads "${title}"`);
    const id = this.#toasts.toast(options);
    const isOfNoText = title === i18n.t('hooks.audioRecording.noAudio.title');
    if (options.presentation !== 'dictation-error' || isOfNoText) return;
    const count = Number(/^\d+/.exec(title)?.[0] ?? 1);
    const since = hour.now;
    const isStanding = () => this.#toasts.getToasts().some((toast) => toast.id === id && !toast.isExiting);
    const card: MissingCard = {
      dictations: hour.missing.slice(-count),
      seenMs: Number.POSITIVE_INFINITY,
      retry: () => actions?.find(({ icon }) => icon === 'retry')?.onClick(),
      isStanding,
    };
    const stop = this.#toasts.subscribe(() => {
      if (isStanding()) return;
      card.seenMs = hour.now - since;
      stop();
    });
    onMissing(card);
  }
}

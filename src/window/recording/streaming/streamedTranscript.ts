import type { StreamingOptions, StreamingStart, StreamingStop } from '../../../shared/bridge/cloudSpeech.ts';
import { codedError } from '../../../shared/codedError.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { buildLiveTranscriptionPreview } from '../rules/dictationPreview.ts';
import type { StreamingProviderBinding } from './streamingProviders.ts';

const STREAMING_FINAL_QUIET_MS = 250;
const FIXED_SETTLE_MS = 300;

interface StreamedTranscriptNeeds {
  binding: StreamingProviderBinding;
  /** `text` is the turn in progress; all that was heard stands here. */
  onPartial(text: string): void;
  onError(error: Error): void;
  logger: Logger;
}

export interface LiveText {
  text: string;
  /** The provider has said that this is all. */
  isWhole: boolean;
  /** Where the service names it. */
  model: string | undefined;
}

/** One dictation's session with its provider: the sound goes in, and the text so far stands here. */
export class StreamedTranscript {
  finalText = '';
  /** The turn in progress; empty when none is open. */
  partialText = '';
  /** What the provider or the connection first complained of. */
  failure: string | undefined;
  readonly #needs: StreamedTranscriptNeeds;
  readonly #unsubscribes: Array<() => void> = [];
  /** Providers drop what comes before their session, so the first words wait here. */
  #earlyFrames: Uint8Array[] | null = [];
  #onChange: (() => void) | undefined;
  #endWait: (() => void) | undefined;
  #isStarted = false;
  #stopping: Promise<StreamingStop> | undefined;

  constructor(needs: StreamedTranscriptNeeds) {
    this.#needs = needs;
  }

  /** All that was heard so far. */
  get heard(): string {
    return buildLiveTranscriptionPreview(this.finalText, this.partialText);
  }

  async start(options: StreamingOptions): Promise<StreamingStart> {
    const { binding } = this.#needs;
    this.#isStarted = true;
    this.#subscribe();
    const answer = await binding.start(options);
    if (!answer.success) return answer;
    const frames = this.#earlyFrames ?? [];
    this.#earlyFrames = null;
    for (const frame of frames) this.send(frame);
    return answer;
  }

  send(frame: Uint8Array): void {
    if (this.#stopping || this.failure !== undefined) return;
    if (this.#earlyFrames) this.#earlyFrames.push(frame);
    else this.#needs.binding.send(frame);
  }

  /** All sound has been sent. Answers all that the provider has said in the end. */
  async finish(): Promise<LiveText> {
    const { finalize } = this.#needs.binding;
    if (finalize && !this.#stopping && this.failure === undefined) {
      finalize();
      await this.#awaitStreamingTextSettled();
    }
    const answer = await this.#stop();
    this.#unsubscribe();
    // A break or a slow provider can leave the last turn without its final, and the user has seen its words.
    const isWhole = answer.success && !answer.incomplete;
    return { text: this.heard || answer.text || '', isWhole, model: answer.model };
  }

  /** Nothing more is heard of it; settles when the service has let go too. */
  async abandon(): Promise<void> {
    this.#unsubscribe();
    this.#endWait?.();
    await this.#stop(true);
  }

  /** Not before the session is this one's: providers name no session in what they tell. */
  #subscribe(): void {
    const { binding, onPartial, onError } = this.#needs;
    this.#unsubscribes.push(
      binding.onPartial((text) => {
        this.#change(this.finalText, text);
        onPartial(text);
      }),
      binding.onFinal((text) => this.#change(text, '')),
      binding.onSessionEnd(({ text }) => {
        this.finalText = text || this.finalText;
      }),
      binding.onError((message, details) => {
        this.failure ??= message;
        onError(codedError(message, details));
      }),
    );
  }

  #change(finalText: string, partialText: string): void {
    this.finalText = finalText;
    this.partialText = partialText;
    this.#onChange?.();
  }

  /** Until no turn is open and nothing has come for a moment. */
  #awaitStreamingTextSettled(): Promise<void> {
    const { finalCeilingMs } = this.#needs.binding;
    return new Promise((resolve) => {
      let quiet: ReturnType<typeof setTimeout> | undefined;
      const end = () => {
        clearTimeout(quiet);
        clearTimeout(ceiling);
        this.#onChange = undefined;
        resolve();
      };
      const ceiling = setTimeout(end, finalCeilingMs ?? FIXED_SETTLE_MS);
      this.#endWait = end;
      if (finalCeilingMs === undefined) return;
      this.#onChange = () => {
        clearTimeout(quiet);
        if (!this.partialText) quiet = setTimeout(end, STREAMING_FINAL_QUIET_MS);
      };
      this.#onChange();
    });
  }

  #stop(discard = false): Promise<StreamingStop> {
    const { binding, logger } = this.#needs;
    this.#stopping ??= (this.#isStarted ? binding.stop(discard) : Promise.resolve({ success: true })).catch(
      (error) => {
        logger.debug('Streaming disconnect error', { error: messageOf(error) }, 'streaming');
        return { success: false };
      },
    );
    return this.#stopping;
  }

  #unsubscribe(): void {
    for (const unsubscribe of this.#unsubscribes.splice(0)) unsubscribe();
  }
}

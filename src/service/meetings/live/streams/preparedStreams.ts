/*
 * Opens a meeting's connections before the meeting starts and hands them over when it does. A
 * prepare checks the provider, then warms up one set of streams under a time limit and turns a
 * failure into a result. A start takes that set if it is connected and its options match, and
 * otherwise gets a new, unconnected one. At most one set is held here; whoever takes it has to
 * close it.
 */
import { answerWithin } from '../../../../shared/async/answerWithin.ts';
import type { MeetingTranscriptionOptions } from '../../../../shared/bridge/meetingRecords.ts';
import type { IpcResult } from '../../../../shared/ipcResult.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import type { ShellWindow } from '../../../../shell/index.ts';
import { toIpcFailure } from '../../../core/hub/ipcFailure.ts';
import type { LiveMeetingNeeds } from '../liveMeetingNeeds.ts';
import { OPERATION_IN_PROGRESS } from '../meetingTranscriptionLifecycle.ts';
import type { PushToOwner } from '../records.ts';
import {
  ALLOWED_MEETING_PROVIDERS,
  isStreamingOptions,
  type StreamingOptions,
} from './meetingStreamingProviders.ts';
import { MeetingStreams } from './meetingStreams.ts';

const PREPARE_LIMIT_MS = 15_000;

export const refuseProvider = ({ provider }: MeetingTranscriptionOptions): IpcResult | null =>
  ALLOWED_MEETING_PROVIDERS.has(provider)
    ? null
    : { success: false, error: `Unsupported provider: ${provider}` };

/** A meeting's connections, perhaps opened ahead of its start. */
export class PreparedStreams {
  readonly #needs: LiveMeetingNeeds;
  #warm: MeetingStreams | null = null;
  #preparing: Promise<IpcResult> | null = null;

  constructor(needs: LiveMeetingNeeds) {
    this.#needs = needs;
  }

  async prepare(
    window: ShellWindow,
    options: MeetingTranscriptionOptions,
  ): Promise<IpcResult & { alreadyPrepared?: boolean }> {
    if (this.#preparing) return OPERATION_IN_PROGRESS;
    // An allowed provider that does not stream has nothing to open, so its prepare succeeds at
    // once. An unknown one gets the refusal.
    if (!isStreamingOptions(options)) return refuseProvider(options) ?? { success: true };
    const timedOut = { success: false, error: 'Prepare timed out' };
    this.#preparing = answerWithin(this.#warmUp(window, options), PREPARE_LIMIT_MS, timedOut).catch(
      (error) => {
        this.#needs.logger.error('Meeting transcription prepare error', { error: messageOf(error) });
        return toIpcFailure(error);
      },
    );
    // Cleared on every outcome, or each later prepare would be told that one is still in progress.
    return this.#preparing.finally(() => {
      this.#preparing = null;
    });
  }

  /** Once no prepare is under way. */
  async settled(): Promise<void> {
    // Never throws for a failed prepare, because its error has already become a result. With none
    // under way it goes on at once.
    await this.#preparing;
  }

  /** The warm ones where they fit. Others are closed, also while they still connect. */
  take(window: ShellWindow, options: StreamingOptions, hasSystemAudio: boolean): MeetingStreams {
    const fitting = this.#warm?.canServe(options, hasSystemAudio) ? this.#warm : null;
    // Has to leave the field first, or the drop below would close the very connections that are
    // handed over.
    if (fitting) this.#warm = null;
    this.drop();
    const push = this.#needs.push.to.bind(null, window) as PushToOwner;
    return fitting ?? new MeetingStreams({ ...this.#needs, options, hasSystemAudio, push });
  }

  drop(): void {
    void this.#warm?.close({ inOrder: false });
    this.#warm = null;
  }

  async #warmUp(window: ShellWindow, options: StreamingOptions) {
    const hasSystemAudio = (await this.#needs.planSystemAudio()).mode !== 'unsupported';
    if (this.#warm?.canServe(options, hasSystemAudio)) return { success: true, alreadyPrepared: true };
    // Stored before it connects, so that a take or drop in the meantime finds it and can close it.
    this.#warm = this.take(window, options, hasSystemAudio);
    await this.#warm.connectRealtimeStreaming();
    return { success: true };
  }
}

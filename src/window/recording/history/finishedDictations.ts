/*
 * Hands the text of a finished dictation to the paste bridge, writes its row, audio and usage
 * count to the history, and reports completion to telemetry. Recordings that gave no text go to
 * the history as failed or discarded rows, through #saveUnwritten. Texts and failed recordings
 * pass through #store, which repeats the whole save after a pause until it succeeds; a discarded
 * recording gets one attempt. What ties the paths together is the recording's release callback: it
 * runs once the recording is stored or retention rules it out, and a row without text replaces it
 * with the deletion of that row.
 */
import { delay } from '../../../shared/async/delay.ts';
import type { SaveTranscriptionOptions } from '../../../shared/bridge/history.ts';
import type { Bridge } from '../../../shared/bridge/index.ts';
import { type Failure, failureOf } from '../../../shared/codedError.ts';
import { countSpokenWords, localDateKey, resolveAnalyticsMode } from '../../../shared/insights/analytics.ts';
import type { Logger } from '../../../shared/logger.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { dictationEngineFor, durationBucket } from '../../../shared/telemetry/telemetryShared.ts';
import { speechRoute } from '../../settings/index.ts';
import type { trackTelemetry } from '../../telemetry/index.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { DictationWork } from '../engine/dictationWork.ts';
import type { EngineState } from '../engine/engineState.ts';
import type { DictationPasteOptions, HistoryPart } from '../engine/parts.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import { shouldSaveDiscardedRecording } from '../rules/finishedRecording.ts';
import type { DictationRecording, DictationTranscriptionResult } from '../types.ts';

interface FinishedDictationsNeeds {
  state: Pick<EngineState, 'callbacks'>;
  work: Pick<DictationWork, 'inTurn'>;
  bridge: Pick<
    Bridge,
    | 'getPlatform'
    | 'pasteText'
    | 'saveTranscription'
    | 'saveTranscriptionAudio'
    | 'deleteTranscription'
    | 'recordAnalyticsEvent'
  >;
  getSettings: () => RecordingSettings;
  trackTelemetry: typeof trackTelemetry;
  logger: Logger;
}

/** A full disk has room again at some time, and the user may quit soon after that. */
const PAUSE_MS = 3000;

const factsOf = (error: unknown) => ({ error: messageOf(error) });

/**
 * An unknown length and one that rounds to zero both become undefined, so callers need one check:
 * 2.5 seconds give 2500, while 0.0004 seconds round to 0 and give undefined.
 */
const durationMsOf = (recording?: DictationRecording) =>
  Math.round((recording?.durationSeconds ?? 0) * 1000) || undefined;

/** Where finished dictations go. A save never disturbs the dictation: its failures are for the log alone. */
export class FinishedDictations implements HistoryPart {
  readonly #needs: FinishedDictationsNeeds;

  constructor(needs: FinishedDictationsNeeds) {
    this.#needs = needs;
  }

  /**
   * Resolves with what the bridge reports as pasted, which may be null. A rejected paste does not
   * reject here: it gives false, after the error callback has run.
   */
  async safePaste(
    text: string,
    dictation: Dictation,
    options?: DictationPasteOptions,
  ): Promise<boolean | null> {
    const { state, work, bridge } = this.#needs;
    try {
      // The dictation's own heard comes after the spread, so it wins over one in the options.
      return (await bridge.pasteText(text, { ...options, heard: dictation.heard })).pasted;
    } catch (failure) {
      // Only a Mac has such a permission; elsewhere the error itself says what helps
      const messageKey =
        bridge.getPlatform() === 'darwin'
          ? 'hooks.audioRecording.errorDescriptions.pasteNotAllowed'
          : 'hooks.audioRecording.errorDescriptions.pasteFailed';
      const titleKey = 'hooks.audioRecording.errorTitles.paste';
      const messageParams = { reason: failureOf(failure) };
      // Set before onError runs, so that a handler can offer the retry at once. The retry keeps
      // the same text and options and waits its turn in the work queue; if it fails too, it passes
      // through here again and sets a new one.
      dictation.tryAgain = () => work.inTurn(dictation, () => void this.safePaste(text, dictation, options));
      const error = { code: 'PASTE_FAILED', titleKey, messageKey, messageParams, transcript: text };
      state.callbacks.onError?.(error, dictation);
      return false;
    }
  }

  /**
   * True means nothing is left to do, which includes a save that the settings forbid. False means
   * the first attempt failed and #store goes on in the background.
   */
  async saveTranscription(dictation: DictationTranscriptionResult): Promise<boolean> {
    const { bridge, getSettings, logger } = this.#needs;
    const { text, rawText, source, model, recording } = dictation;
    if (!getSettings().dataRetentionEnabled) {
      logger.debug('Skipping transcription save — data retention disabled', {}, 'audio');
      // The recording is let go of here as well, since no later step of this save will do it.
      recording?.release?.();
      return true;
    }
    // Id and moment are fixed outside the closure, so a repeated attempt sends the same ones
    // instead of making a second identity for one dictation.
    const clientTranscriptionId = dictation.clientTranscriptionId ?? crypto.randomUUID();
    const analyticsOccurredAt = dictation.analyticsOccurredAt ?? new Date().toISOString();
    return this.#store(async () => {
      // This comes before the row and handles its own failure, so a broken counter cannot stop the
      // save. When the row fails, the next attempt sends the event again under the same id.
      await this.#count(dictation, clientTranscriptionId, new Date(analyticsOccurredAt));
      const routeKind = recording?.routeKind ?? null;
      const options = { clientTranscriptionId, routeKind, analyticsOccurredAt };
      // An empty rawText is stored as it is; a missing one is replaced by the text.
      const { id } = await bridge.saveTranscription(text, rawText ?? text, options);
      if (recording) {
        // Caught here because the text is worth keeping without its sound. If the error reached
        // #store, the row that is already written would be saved again.
        await this.#saveAudio(id, recording, { provider: source, model: model ?? undefined }).catch((error) =>
          logger.warn('Failed to save transcription audio', factsOf(error), 'audio'),
        );
      }
      // Reached once the row is stored. If this recording had been kept as a failed or discarded
      // row before, this call deletes that row, as the text now has its own.
      recording?.release?.();
    }, 'Failed to save a dictation');
  }

  async saveFailedTranscription(
    recording: DictationRecording,
    { message, code, messageKey, messageParams }: Failure,
  ): Promise<void> {
    const { getSettings, logger } = this.#needs;
    if (!getSettings().dataRetentionEnabled) {
      logger.debug('Skipping failed transcription save — data retention disabled', {}, 'audio');
      return recording.release?.();
    }
    const row = {
      status: 'failed',
      errorMessage: message,
      errorCode: code ?? null,
      ...(messageKey && { errorDetails: { messageKey, messageParams } }),
    } as const;
    // The outcome is ignored, because #store repeats a failed attempt by itself.
    await this.#store(
      () => this.#saveUnwritten(recording, row),
      'Failed to save failed transcription record',
    );
  }

  async saveDiscardedTranscription(recording: DictationRecording): Promise<void> {
    const { getSettings, logger } = this.#needs;
    if (!shouldSaveDiscardedRecording(getSettings(), recording.durationSeconds)) return recording.release?.();
    try {
      // This bypasses #store, so a failure is logged and the recording is not tried again.
      await this.#saveUnwritten(recording, { status: 'discarded' });
    } catch (error) {
      logger.error('Failed to save discarded transcription record', factsOf(error));
    }
  }

  reportDictationCompleted({ source, recording }: DictationTranscriptionResult): void {
    const { getSettings, trackTelemetry } = this.#needs;
    // An unknown length goes in as NaN, and without a bucket no event is sent.
    const duration = durationBucket(durationMsOf(recording) ?? Number.NaN);
    if (!duration) return;
    const settings = getSettings();
    trackTelemetry('dictation_completed', {
      engine: dictationEngineFor(speechRoute(settings), source),
      duration_bucket: duration,
      language_code: settings.preferredLanguage || 'auto',
    });
  }

  /** Answers whether it is stored now. If not, it will be. */
  async #store(save: () => Promise<unknown>, failure: string): Promise<boolean> {
    try {
      await save();
      return true;
    } catch (error) {
      this.#needs.logger.error(failure, factsOf(error));
      // Not awaited, so the caller gets its answer after the first attempt. The repeats have no
      // upper limit, and each failure is logged: attempts that fail at once come about 3 seconds
      // apart.
      void delay(PAUSE_MS).then(() => this.#store(save, failure));
      return false;
    }
  }

  /** Its row goes when there is a text after all, and the history has that. */
  async #saveUnwritten(recording: DictationRecording, row: SaveTranscriptionOptions): Promise<void> {
    const id = await this.#saveRecording(recording, row);
    // Replaced after #saveRecording has called the earlier release. From here on, releasing the
    // recording means deleting this row, and a failed deletion is ignored.
    recording.release = () => void this.#needs.bridge.deleteTranscription(id).catch(() => undefined);
  }

  /** Only its audio makes a row without text useful, so without it the row goes again. */
  async #saveRecording(recording: DictationRecording, row: SaveTranscriptionOptions): Promise<number> {
    const { bridge } = this.#needs;
    const { routeKind, analyticsOccurredAt, release } = recording;
    const { id } = await bridge.saveTranscription('', null, { ...row, routeKind, analyticsOccurredAt });
    try {
      await this.#saveAudio(id, recording);
    } catch (error) {
      // Removing the row before throwing lets a repeat by #store start anew, without leaving a
      // second row for the same recording.
      await bridge.deleteTranscription(id);
      throw error;
    }
    // Comes after row and audio are stored, so a failed attempt leaves the recording unreleased
    // for the next one.
    release?.();
    return id;
  }

  /** The counter shares its id and its moment with the row, which may be deleted before it. */
  async #count(dictation: DictationTranscriptionResult, eventId: string, occurredAt: Date): Promise<void> {
    const { bridge, getSettings, logger } = this.#needs;
    const { text, rawText, source, model, recording } = dictation;
    try {
      // Unlike the saved row, the word count also falls back to the text when rawText is empty.
      await bridge.recordAnalyticsEvent({
        eventId,
        wordCount: countSpokenWords(rawText || text),
        occurredAt: occurredAt.toISOString(),
        localDate: localDateKey(occurredAt),
        spokenDurationMs: durationMsOf(recording) ?? null,
        mode: resolveAnalyticsMode(speechRoute(getSettings()).mode, source),
        provider: source ?? null,
        model: model ?? null,
      });
    } catch (error) {
      logger.warn('Failed to record local analytics event', factsOf(error), 'analytics');
    }
  }

  /** Fails when the service could not keep the audio; that it may not be kept is no failure. */
  async #saveAudio(
    id: number,
    recording: DictationRecording,
    engine: { provider?: string; model?: string } = {},
  ): Promise<void> {
    const { bridge, getSettings } = this.#needs;
    // Returning normally lets a row without text stay even though it gets no audio.
    if (getSettings().audioRetentionDays <= 0) return;
    const audio = new Uint8Array(await recording.audio.arrayBuffer());
    const metadata = { durationMs: durationMsOf(recording), ...engine };
    const { success } = await bridge.saveTranscriptionAudio(id, audio, metadata);
    // The bridge can report failure without rejecting; throwing makes both cases take the same
    // path in the callers.
    if (!success) throw new Error('The recording could not be written');
  }
}

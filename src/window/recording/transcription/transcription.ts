import { failureOf } from '../../../shared/codedError.ts';
import type { EarlyTranscript, MissedSound } from '../audio/pcmTap.ts';
import type { Dictation } from '../engine/dictation.ts';
import type { EngineCore, HistoryPart, TranscriptionPart } from '../engine/parts.ts';
import { withSalvageWarning } from '../rules/finishedRecording.ts';
import { isSilentRecording } from '../rules/speechGate.ts';
import type { BatchRecording, DictationTranscriptionResult, RecordingError } from '../types.ts';
import { ChosenEngine, type ChosenEngineNeeds } from './chosenEngine.ts';
import { type DictationFailure, heardNothing, toDictationFailure } from './speechEngine.ts';

interface TranscriptionNeeds extends Omit<ChosenEngineNeeds, 'languageOf'> {
  core: EngineCore;
  history: Pick<
    HistoryPart,
    'saveFailedTranscription' | 'saveDiscardedTranscription' | 'reportDictationCompleted'
  >;
}

/** Gives a finished recording to the chosen engine, and reports the dictation's one outcome. */
export class Transcription implements TranscriptionPart {
  readonly #needs: TranscriptionNeeds;
  readonly #engine: ChosenEngine;

  constructor(needs: TranscriptionNeeds) {
    this.#needs = needs;
    this.#engine = new ChosenEngine({ ...needs, languageOf: needs.core.languageOf });
  }

  warmUp(): void {
    this.#engine.warmUp();
  }

  listenAlong(dictation: Dictation, missed?: MissedSound): EarlyTranscript | null {
    return this.#engine.listenAlong(dictation, missed);
  }

  /** Whatever the engines say after a cancellation is neither reported nor saved. */
  async processAudio(recording: BatchRecording, dictation: Dictation): Promise<void> {
    const { core, history, logger } = this.#needs;
    // The history has it as a failed one then, and loses it only for a text
    const isKept = dictation.tryAgain !== null;
    const letGo = () => isKept || recording.release?.();
    dictation.tryAgain = null;
    const startedAt = performance.now();
    const outcome = await this.#transcribe(recording, dictation).catch(toDictationFailure);
    const elapsedMs = Math.round(performance.now() - startedAt);
    const { callbacks } = core.state;
    if (dictation.isCancelled) {
      logger.info('Transcription cancelled by user', { elapsedMs }, 'performance');
      if (!isKept) await history.saveDiscardedTranscription(recording);
    } else if (outcome instanceof Error) {
      core.work.settle(dictation);
      this.#fail(recording, outcome, dictation, letGo);
    } else if (!outcome.text) {
      // The pill comes to rest before it says that nothing was heard.
      core.work.settle(dictation);
      callbacks.onTranscriptionComplete?.(outcome, dictation);
      letGo();
    } else {
      // The text is on its way to the user's program before the pill comes to rest.
      callbacks.onTranscriptionComplete?.({ ...outcome, ...dictation.takePendingResultExtras() }, dictation);
      core.work.settle(dictation);
      this.#logTiming(outcome, elapsedMs);
      history.reportDictationCompleted(outcome);
    }
  }

  async #transcribe(recording: BatchRecording, dictation: Dictation): Promise<DictationTranscriptionResult> {
    if (dictation.isCancelled || this.#isSilent(recording)) return { success: true, text: '' };
    const heard = await this.#engine.transcribe(recording, dictation);
    // The 16 kHz copy is whole even where the recording itself lost a piece.
    const lostPart = recording.salvagedRecording === true && !heard.decodedRawWav;
    return {
      ...withSalvageWarning(heard, lostPart),
      analyticsOccurredAt: recording.analyticsOccurredAt,
      recording,
    };
  }

  #isSilent({ speechGate }: BatchRecording): boolean {
    const isSilent = isSilentRecording(speechGate);
    if (isSilent) this.#needs.logger.info('Speech gate skipped transcription', speechGate, 'audio');
    return isSilent;
  }

  #fail(recording: BatchRecording, failure: DictationFailure, dictation: Dictation, letGo: () => void): void {
    const { core, history, logger } = this.#needs;
    logger.error('Pipeline failed', { error: failure.message, code: failure.code });
    const { callbacks } = core.state;
    // An order that could not be carried out is better given anew
    const canHearAgain = !heardNothing(failure) && !failure.selectionEditFatal;
    if (canHearAgain)
      dictation.tryAgain = () => core.work.add(dictation, () => this.processAudio(recording, dictation));
    if (heardNothing(failure)) {
      callbacks.onNoAudio?.(dictation);
      letGo();
    } else {
      callbacks.onError?.(describeFailure(failure), dictation);
      void history.saveFailedTranscription(recording, failure);
    }
  }

  #logTiming(
    { source, model, timings, text, recording }: DictationTranscriptionResult,
    roundTripDurationMs: number,
  ) {
    const details = {
      source,
      model,
      ...timings,
      roundTripDurationMs,
      audioDurationMs: Math.round((recording?.durationSeconds ?? 0) * 1000),
      audioSizeBytes: recording?.audio.size,
      audioFormat: recording?.audio.type,
      outputTextLength: text.length,
    };
    this.#needs.logger.info('Pipeline timing', details, 'performance');
  }
}

export const describeFailure = (failure: DictationFailure): RecordingError => ({
  titleKey: 'hooks.audioRecording.errorTitles.transcription',
  ...failureOf(failure),
});

import type { Logger } from '../../../shared/logger.ts';
import type { DictationRequest } from '../engine/dictationRequest.ts';
import type { EngineState } from '../engine/engineState.ts';
import type { HistoryPart, TranscriptionPart } from '../engine/parts.ts';
import type { ProcessingPipelines } from '../engine/processingPipelines.ts';
import type { RecordingBridge } from '../recordingBridge.ts';
import type { RecordingSettings } from '../recordingSettings.ts';
import {
  evaluateFinishedRecording,
  getLargestRecordedSegment,
  shouldSaveDiscardedRecording,
} from '../rules/finishedRecording.ts';
import type { BatchRecording, DictationRecording, ProcessingPipeline } from '../types.ts';
import type { ActiveRecording } from './activeRecording.ts';
import { mergeRecordedSegments } from './mergeRecordedSegments.ts';

interface RecordingHandoverNeeds {
  state: EngineState;
  pipelines: ProcessingPipelines;
  request: Pick<DictationRequest, 'translationRequested'>;
  getSettings: () => RecordingSettings;
  bridge: Pick<RecordingBridge, 'mergeAudioSegments' | 'stopDictationPreview'>;
  logger: Logger;
  transcription: Pick<TranscriptionPart, 'processAudio'>;
  history: Pick<HistoryPart, 'saveDiscardedTranscription'>;
}

/** What a cancel keeps of the recording that it lets go of. Its last piece may still be on its way. */
interface DiscardedBatchSnapshot extends Omit<DictationRecording, 'audio'> {
  segments: readonly Blob[];
}

interface Assembled {
  audio: Blob;
  salvaged: boolean;
}

/** Takes a recording that has ended and gives its audio to transcription, or to the history when it was discarded. */
export class RecordingHandover {
  readonly #needs: RecordingHandoverNeeds;

  constructor(needs: RecordingHandoverNeeds) {
    this.#needs = needs;
  }

  /** Reports the processing before its first wait, so that no press gets in between. */
  async finalizeBatchRecording(recording: ActiveRecording): Promise<void> {
    const { state, pipelines, transcription } = this.#needs;
    const pipeline = pipelines.start();
    const facts = this.#describe(recording);
    recording.meter.close();
    const streamedText = this.#cleanupPreview(recording);
    const rawWav = recording.finishWav();
    state.isRecording = false;
    state.isProcessing = true;
    state.callbacks.onStateChange?.({
      isRecording: false,
      isProcessing: true,
      micCaptureStatus: 'inactive',
    });

    const assembled = await this.#assemble(recording, pipeline);
    const { release } = recording.safeCopy;
    if (!assembled || !this.#isWorthTranscribing(assembled.audio, recording, pipeline)) return release();
    const finished: BatchRecording = { ...facts, audio: assembled.audio, release };
    if (recording.livePreview?.commitsText) {
      const text = await streamedText;
      if (text !== null) finished.streamedText = text;
    }
    const wav = await rawWav;
    if (wav) finished.rawWav = wav;
    if (assembled.salvaged) finished.salvagedRecording = true;
    if (recording.speechGate) finished.speechGate = recording.speechGate;
    if (pipelines.shouldAbandon(pipeline)) {
      release();
      pipelines.settle(pipeline);
    } else await transcription.processAudio(finished, pipeline);
  }

  #describe({ startedAt }: ActiveRecording): Omit<DictationRecording, 'audio'> {
    return {
      durationSeconds: (Date.now() - startedAt) / 1000,
      analyticsOccurredAt: new Date(startedAt).toISOString(),
      routeKind: this.#needs.request.translationRequested ? 'translation' : null,
    };
  }

  takeDiscardedBatchSnapshot(recording: ActiveRecording): DiscardedBatchSnapshot {
    return { ...this.#describe(recording), segments: recording.segments };
  }

  /** Runs beside whatever follows, and touches nothing but the discarded recording. */
  async persistDiscardedBatchRecording({ segments, ...facts }: DiscardedBatchSnapshot): Promise<void> {
    const { getSettings, history, bridge, logger } = this.#needs;
    if (!shouldSaveDiscardedRecording(getSettings(), facts.durationSeconds)) return;
    const audio = await mergeRecordedSegments(segments, bridge).catch((error) => {
      logger.warn('Failed to merge a discarded recording', { error: String(error) }, 'audio');
      return getLargestRecordedSegment(segments);
    });
    if (audio) await history.saveDiscardedTranscription({ audio, ...facts });
  }

  /** The text that an online model has committed, or null when it may have missed something. */
  async #cleanupPreview({ livePreview }: ActiveRecording): Promise<string | null> {
    const flushed = livePreview ? await livePreview.end() : true;
    try {
      const showCleanup = this.#shouldShowPreviewCleanupState();
      const answer = await this.#needs.bridge.stopDictationPreview({ showCleanup, flushed });
      return answer.streamed ? (answer.text ?? null) : null;
    } catch {
      return null;
    }
  }

  #shouldShowPreviewCleanupState(): boolean {
    const { useCleanupModel, useDictationAgent, useDictationTranslation } = this.#needs.getSettings();
    return (
      useCleanupModel ||
      useDictationAgent ||
      (this.#needs.request.translationRequested && useDictationTranslation)
    );
  }

  /** Null when the processing was cancelled meanwhile. */
  async #assemble(recording: ActiveRecording, pipeline: ProcessingPipeline): Promise<Assembled | null> {
    const { pipelines, bridge, logger } = this.#needs;
    const assembled = await mergeRecordedSegments(recording.segments, bridge).then(
      (audio) => ({ audio, salvaged: false }),
      (error) => {
        logger.error('Failed to assemble recovered recording', { error: String(error) }, 'audio');
        const audio = getLargestRecordedSegment(recording.segments);
        return { audio, salvaged: audio !== null };
      },
    );
    if (pipelines.shouldAbandon(pipeline)) {
      pipelines.settle(pipeline);
      return null;
    }
    return { ...assembled, audio: assembled.audio ?? new Blob([], { type: 'audio/webm' }) };
  }

  /** A recording without sound ends here, with the empty outcome. */
  #isWorthTranscribing(audio: Blob, { segments }: ActiveRecording, pipeline: ProcessingPipeline): boolean {
    const { state, pipelines, logger } = this.#needs;
    const facts = { blobSize: audio.size, receivedAudioData: segments.length > 0 };
    logger.info('Recording stopped', { ...facts, segmentsCount: segments.length }, 'audio');
    const { usable, reason } = evaluateFinishedRecording(facts);
    if (usable) return true;
    logger.info('Dropping degenerate recording before transcription', { ...facts, reason }, 'audio');
    if (pipelines.settle(pipeline)) state.callbacks.onTranscriptionComplete?.({ success: true, text: '' });
    return false;
  }
}
